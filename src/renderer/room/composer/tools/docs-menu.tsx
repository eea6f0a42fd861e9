/*
 * Shows a searchable list of a room's docs in a panel and reports each tick or untick through
 * `onChange`. The selection belongs to the caller; kept here are the search text, a count of
 * openings and the last list that arrived. Each opening changes the resource key, so the list is
 * fetched anew, and filtering then happens locally on title and summary.
 */
import { Check } from 'lucide-react';
import { useState } from 'react';
import type { Doc } from '../../../../common/docs';
import { plainLetters } from '../../../../common/names';
import { fetchRoomDocs } from '../../../api/docs';
import { DocGlyph } from '../../../content/files/doc-glyph';
import { LoadError } from '../../../kit/load-error';
import { LongList } from '../../../kit/long-list';
import { useLayer } from '../../../lib/layers';
import { useResource } from '../../../lib/resource';
import type { DraftDoc } from '../../context/drafts';
import { ComposerPanel } from './composer-panel';
import { PanelNote } from './panel-note';

interface Props {
  roomId: string;
  open: boolean;
  selected: DraftDoc[];
  onChange: (selected: DraftDoc[]) => void;
  onClose: () => void;
}

/** Picks docs of the room for the next message. It stays mounted, so that the last list shows while a new one loads. */
export function DocsMenu({ roomId, open, selected, onChange, onClose }: Props) {
  // `count` goes up by one per opening and is part of the resource key. For room `r` the first
  // opening asks under `r 1`, closing makes the key null, and the next opening asks under `r 2`
  // instead of reusing the first answer.
  const [openings, setOpenings] = useState({ open: false, count: 0 });
  const [search, setSearch] = useState('');
  // Adjusts state during render, which React repeats at once with the new values. The comparison
  // is then false, so this doesn't loop. `Number(open)` adds 1 on opening and 0 on closing.
  if (open !== openings.open) {
    setOpenings({ open, count: openings.count + Number(open) });
    setSearch('');
  }
  // The room's id is kept with its docs, so after a change of room the old list is not shown under
  // the new one.
  const [last, setLast] = useState<{ roomId: string; docs: Doc[] } | null>(null);
  const { data, error, reload } = useResource(open ? `${roomId} ${openings.count}` : null, () => fetchRoomDocs(roomId));
  // The identity check ends the repeated render: once `last` holds this very array, nothing more
  // is set.
  if (data && data !== last?.docs) setLast({ roomId, docs: data });
  useLayer(open, onClose);
  // Has to stay below the hooks, which React needs to run in the same order whether the menu is
  // open or not.
  if (!open) return null;

  // Null means that no list has arrived for this room yet, which shows the loading note; an empty
  // array means that it has no docs.
  const docs = last?.roomId === roomId ? last.docs : null;
  const wanted = plainLetters(search.trim());
  const shown = docs?.filter(({ title, summary }) => plainLetters(`${title}\n${summary}`).includes(wanted)) ?? [];

  // A click toggles by id and passes on a new array: a picked doc is filtered out, another is
  // added at the end, so the selection keeps the order of picking.
  const row = (index: number) => {
    const { id, title, summary } = shown[index]!;
    const isPicked = selected.some((doc) => doc.id === id);
    return (
      <button
        type="button"
        aria-pressed={isPicked}
        onClick={() => onChange(isPicked ? selected.filter((doc) => doc.id !== id) : [...selected, { id, title }])}
        className="group flex size-full items-center gap-2.5 rounded-sm px-2 text-left transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control"
      >
        <DocGlyph size={24} />
        <span className="min-w-0 flex-1">
          <span className="block truncate text-ui text-ink">{title}</span>
          {summary && <span className="block truncate text-xs text-muted">{summary}</span>}
        </span>
        <span className="flex size-4 shrink-0 items-center justify-center rounded-xs border border-line-strong bg-page text-white group-aria-pressed:border-accent-fill group-aria-pressed:bg-accent-fill">
          {isPicked && <Check size={11} strokeWidth={2.5} />}
        </span>
      </button>
    );
  };

  return (
    <ComposerPanel
      title="Docs"
      dialogLabel="Attach docs"
      description={
        <>
          The agent reads attached docs with <code className="font-mono">plove_read_doc</code>.
        </>
      }
      closeLabel="Close docs"
      onClose={onClose}
      onPressOutside={onClose}
      search={search}
      onSearch={setSearch}
      searchPlaceholder="Search docs"
      error=""
    >
      {error ? (
        <LoadError message={error} onRetry={reload} />
      ) : !docs ? (
        <PanelNote busy>Loading docs…</PanelNote>
      ) : shown.length === 0 ? (
        <PanelNote>{docs.length === 0 ? 'No docs in this team yet.' : 'No docs match.'}</PanelNote>
      ) : (
        <LongList
          count={shown.length}
          rowHeight={() => 44}
          rowKey={(index) => shown[index]!.id}
          className="max-h-[min(320px,60vh-120px)]"
        >
          {row}
        </LongList>
      )}
    </ComposerPanel>
  );
}
