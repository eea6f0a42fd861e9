import { useEffect, useState } from 'react';
import type { WorkspaceSearchMatch } from '../../../common/worker';
import { searchWorkspaceFiles } from '../../api/agent-workspace';
import { FileGlyph, FolderGlyph } from '../../content/files/file-glyph';
import { counted } from '../../lib/counted';
import { baseName, parentDirs } from '../../lib/paths';
import { failureText, useAnswersFor } from '../../lib/resource';
import { ErrorLine, PanelMessage, PanelSpinner } from './panel-message';

const SEARCH_DELAY_MS = 220;

interface Search {
  /** Null until a search has answered. */
  results: WorkspaceSearchMatch[] | null;
  /** What these are the results of. */
  answered: string;
  searching: boolean;
  error: string;
}

const NO_SEARCH: Search = { results: null, answered: '', searching: false, error: '' };

/** Searches a moment after the last key. The former results stay meanwhile. */
export function useFileSearch(roomId: string, agentId: string, query: string): Search {
  const [search, setSearch] = useState(NO_SEARCH);
  if (!query && search !== NO_SEARCH) setSearch(NO_SEARCH);
  const answersFor = useAnswersFor(query);
  useEffect(() => {
    if (!query) return;
    const timer = setTimeout(() => {
      setSearch((search) => ({ ...search, searching: true, error: '' }));
      answersFor(
        () => searchWorkspaceFiles(roomId, agentId, query),
        (results) => setSearch({ ...NO_SEARCH, results, answered: query }),
      ).catch((error) => setSearch({ ...NO_SEARCH, results: [], error: failureText(error, 'Search failed') }));
    }, SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [roomId, agentId, query, answersFor]);
  return search;
}

interface Props extends Omit<Search, 'answered'> {
  query: string;
  onPick: (match: WorkspaceSearchMatch) => void;
}

export function SearchResults({ query, results, searching, error, onPick }: Props) {
  if (error) return <ErrorLine className="px-3 py-2">{error}</ErrorLine>;
  if (!results || (searching && results.length === 0)) return <PanelSpinner />;
  if (results.length === 0) return <PanelMessage>No files match “{query}”.</PanelMessage>;
  return (
    <div className="min-h-0 flex-1 overflow-y-auto pb-2">
      <p className="px-3 py-1 text-xs text-muted">{counted(results.length, 'match', 'matches')}</p>
      {results.map((match) => (
        <button
          key={match.path}
          type="button"
          title={match.path}
          onClick={() => onPick(match)}
          className="flex h-7 w-full items-center gap-1.5 px-3 text-left -outline-offset-2 hover:bg-control/50"
        >
          {match.type === 'dir' ? <FolderGlyph open={false} /> : <FileGlyph name={match.path} />}
          <span className="truncate text-ui text-ink">{baseName(match.path)}</span>
          <span className="min-w-0 flex-1 truncate text-xs text-muted">{parentDirs(match.path).at(-1)}</span>
        </button>
      ))}
    </div>
  );
}
