import { ChevronDown, GitBranch, Lock } from 'lucide-react';
import { type KeyboardEvent, useId, useState } from 'react';
import { githubRepoFullName, parseGithubHttpsRepo } from '../../../common/github-repo';
import type { WorkspaceGithubStatus } from '../../api/github';
import { Badge } from '../../kit/badge';
import { Input, inputClass } from '../../kit/input';
import { LongList } from '../../kit/long-list';
import { menuRowClass } from '../../kit/menu-item';
import { Popover, useClosePopover } from '../../kit/popover';
import { cn } from '../../lib/cn';
import { Link } from '../../navigation/router';
import { settingsHref } from '../../navigation/settings-href';
import { fieldClass } from './form-look';
import { filterAgentRepos, type RepoChoice } from './repo-choices';

interface Props {
  repos: readonly RepoChoice[];
  loading: boolean;
  /** Why some may be missing. */
  error: string;
  /** Null when it isn't known. */
  github: WorkspaceGithubStatus | null;
  orgId?: string;
  selectedUrl: string;
  onSelect: (choice: RepoChoice) => void;
  startingRef: string;
  onStartingRef: (text: string) => void;
}

/** The repository of a pasted address that isn't among the choices. */
function pastedRepo(search: string, repos: readonly RepoChoice[], startingRef: string): RepoChoice | null {
  const url = parseGithubHttpsRepo(search);
  if (!url || repos.some((repo) => repo.url.toLowerCase() === url.toLowerCase())) return null;
  return {
    url,
    fullName: githubRepoFullName(url)!,
    private: null,
    defaultBranch: startingRef || 'main',
    sources: ['github'],
  };
}

/** One GitHub repository, from the list or by its address, and the branch to start from. */
export function GithubRepoList({
  repos,
  loading,
  error,
  github,
  orgId,
  selectedUrl,
  onSelect,
  startingRef,
  onStartingRef,
}: Props) {
  const [open, setOpen] = useState(false);
  const selected = repos.find(({ url }) => url === selectedUrl)?.fullName ?? githubRepoFullName(selectedUrl);
  // Nobody is asked to connect what may be connected already.
  const isUnconnected = github?.connected === false;
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex flex-wrap gap-2">
        <Popover
          open={open && !loading}
          onOpenChange={setOpen}
          role="dialog"
          label="Choose a repository"
          className="w-(--radix-popover-trigger-width) overflow-hidden p-0"
          trigger={
            <button
              type="button"
              disabled={loading}
              className={cn(inputClass, fieldClass, 'flex w-auto min-w-50 flex-1 items-center gap-2 text-left')}
            >
              <span className={cn('min-w-0 flex-1 truncate', !selected && 'text-faint')}>
                {loading ? 'Loading repositories…' : selected || 'Choose a repository…'}
              </span>
              <ChevronDown size={14} className="shrink-0 text-muted" />
            </button>
          }
        >
          <RepoSearch
            repos={repos}
            error={error}
            github={github}
            selectedUrl={selectedUrl}
            startingRef={startingRef}
            onSelect={onSelect}
          />
        </Popover>
        <span className="relative w-40">
          <GitBranch size={14} className="pointer-events-none absolute top-1/2 left-2.5 -translate-y-1/2 text-muted" />
          <Input
            aria-label="Starting branch"
            placeholder="main"
            value={startingRef}
            onChange={(event) => onStartingRef(event.target.value)}
            className={cn(fieldClass, 'pl-8 font-mono text-sm')}
          />
        </span>
      </div>
      <p className="text-sm text-muted">
        {isUnconnected && 'Connect GitHub to pick private repos. '}
        {github?.connected &&
          github.login &&
          `Repos for @${github.login}${repos.some((repo) => repo.private) ? ', including private' : ''}. `}
        <Link href={settingsHref(orgId, 'github')} className="text-accent-text hover:underline">
          {isUnconnected ? 'Connect GitHub' : 'Manage GitHub'}
        </Link>
      </p>
    </div>
  );
}

interface SearchProps extends Pick<Props, 'repos' | 'selectedUrl' | 'onSelect'> {
  error?: string;
  github?: WorkspaceGithubStatus | null;
  /** Takes the address of any other repository too, with this branch; left out, only those of the list. */
  startingRef?: string;
}

/** A list of repositories that is searched by typing. It fills a popover, and closes it. */
export function RepoSearch({ repos, error, github, selectedUrl, startingRef, onSelect }: SearchProps) {
  const listId = useId();
  const close = useClosePopover();
  const [search, setSearch] = useState('');
  const pasted = startingRef === undefined ? null : pastedRepo(search, repos, startingRef);
  const found = pasted ? [pasted, ...filterAgentRepos(repos, search)] : filterAgentRepos(repos, search);
  // Begins at what is chosen, so that it is in view.
  const [cursor, setCursor] = useState(() =>
    Math.max(
      0,
      repos.findIndex(({ url }) => url === selectedUrl),
    ),
  );

  const choose = (repo: RepoChoice) => {
    close();
    onSelect(repo);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'ArrowDown') setCursor(Math.min(cursor + 1, found.length - 1));
    else if (event.key === 'ArrowUp') setCursor(Math.max(cursor - 1, 0));
    else if (event.key === 'Enter') found[cursor] && choose(found[cursor]);
    else return;
    event.preventDefault();
  };

  const optionId = (index: number) => `${listId}-${index}`;
  return (
    <>
      <input
        role="combobox"
        aria-expanded
        aria-controls={listId}
        aria-activedescendant={found.length > 0 ? optionId(cursor) : undefined}
        aria-label="Search repositories"
        placeholder={startingRef === undefined ? 'Search repositories' : 'Search or paste GitHub URL'}
        value={search}
        onChange={(event) => {
          setSearch(event.target.value);
          setCursor(0);
        }}
        onKeyDown={onKeyDown}
        className="h-9 shrink-0 border-b border-line bg-transparent px-3 text-ui text-ink"
      />
      <LongList
        role="listbox"
        id={listId}
        aria-label="Repositories"
        className="max-h-64 p-1"
        count={found.length}
        rowHeight={() => 32}
        rowKey={(index) => found[index]!.url}
        shown={cursor}
      >
        {(index) => {
          const repo = found[index]!;
          return (
            <RepoRow
              id={optionId(index)}
              repo={repo}
              selected={repo.url === selectedUrl}
              current={index === cursor}
              isPasted={repo === pasted}
              onClick={() => choose(repo)}
            />
          );
        }}
      </LongList>
      {error ? (
        <p role="alert" className="px-3 pb-3 text-ui text-danger-text">
          {error}
        </p>
      ) : (
        found.length === 0 && (
          <p className="px-3 pb-3 text-ui text-muted">
            {search.trim()
              ? 'No repositories match that search.'
              : github?.connected === false
                ? 'Connect GitHub to list repos.'
                : 'No repositories found.'}
          </p>
        )
      )}
    </>
  );
}

interface RowProps {
  id: string;
  repo: RepoChoice;
  selected: boolean;
  /** The arrow keys stand on it. */
  current: boolean;
  isPasted: boolean;
  onClick: () => void;
}

function RepoRow({ id, repo, selected, current, isPasted, onClick }: RowProps) {
  return (
    <button
      type="button"
      role="option"
      id={id}
      tabIndex={-1}
      aria-selected={selected}
      onClick={onClick}
      className={cn(
        menuRowClass,
        current && 'bg-control text-ink',
        selected && 'bg-accent-soft text-accent-text hover:bg-accent-soft hover:text-accent-text',
      )}
    >
      <span className="min-w-0 flex-1 truncate font-mono text-sm">{repo.fullName}</span>
      {isPasted && <span className="shrink-0 text-xs text-faint">Pasted URL</span>}
      {repo.private && <Lock size={12} role="img" aria-label="Private" className="shrink-0" />}
      {repo.sources.includes('cursor') && <Badge>Cursor</Badge>}
    </button>
  );
}
