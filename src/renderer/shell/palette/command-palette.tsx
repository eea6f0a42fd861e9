import { Search } from 'lucide-react';
import { type KeyboardEvent, useId, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { MOD_KEY } from '../../api/platform';
import { Label } from '../../kit/label';
import { Modal } from '../../kit/modal';
import { cn } from '../../lib/cn';
import { useOrgsError } from '../../state/orgs-store';
import { useSessions } from '../../state/sessions-store';
import { useTheme } from '../../state/theme';
import { type PaletteItem, paletteItems } from './palette-items';
import { rankItems } from './palette-ranking';

interface Props {
  open: boolean;
  onClose: () => void;
  openPage: (href: string, newWindow: boolean) => void;
  /** Where "New session" leads. */
  newSessionHref: string;
}

/** "Go to…": finds a session, a page or an action by a few letters. */
export function CommandPalette(props: Props) {
  return (
    <Modal
      open={props.open}
      onClose={props.onClose}
      label="Go to…"
      className="inset-x-0 top-[12vh] mx-auto flex max-h-[60vh] w-[min(560px,90vw)] flex-col overflow-hidden rounded-xl border"
    >
      <PaletteBox {...props} />
    </Modal>
  );
}

type Row = { top: number; height: number } & ({ heading: string } | { item: PaletteItem; index: number });

const HEADING_HEIGHT = 28;
const ITEM_HEIGHT = 36;
const LIST_PADDING = 6;
/** Of the window's height, the most that the palette takes. */
const MAX_SHARE = 0.6;
/** How far beyond the view rows are drawn. */
const OVERSCAN = 4 * ITEM_HEIGHT;

/**
 * A heading stands wherever the group changes; after ranking a group can come again. All heights are known, so the
 * palette needs none of what measures the screens' long lists, and that stays out of the window's first load.
 */
function layOut(items: readonly PaletteItem[]): { rows: Row[]; height: number } {
  const rows: Row[] = [];
  let top = 0;
  for (const [index, item] of items.entries()) {
    if (item.group !== items[index - 1]?.group) {
      rows.push({ top, height: HEADING_HEIGHT, heading: item.group });
      top += HEADING_HEIGHT;
    }
    rows.push({ top, height: ITEM_HEIGHT, item, index });
    top += ITEM_HEIGHT;
  }
  return { rows, height: top };
}

/** Scrolls as little as it takes to show the row. The first one brings its heading along. */
function reveal(list: HTMLElement, { top }: Row, isFirst: boolean): void {
  const least = top + ITEM_HEIGHT + 2 * LIST_PADDING - list.clientHeight;
  list.scrollTop = isFirst ? 0 : Math.min(top, Math.max(list.scrollTop, least));
}

function PaletteBox({ open, onClose, openPage, newSessionHref }: Props) {
  const { rooms, error } = useSessions();
  // Without the workspaces nobody knows whose sessions to ask for.
  const failure = useOrgsError() || error;
  const { resolvedTheme, setTheme } = useTheme();
  const [text, setText] = useState('');
  /** The entry that the person has moved to. It stays the same one while the sessions are listed anew. */
  const [chosen, setChosen] = useState('');
  const [scrolled, setScrolled] = useState(0);
  const input = useRef<HTMLInputElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const listId = useId();

  // At once, and not in the next frame: on a busy computer letters would go to what lies under the palette.
  useLayoutEffect(() => {
    if (!open) return;
    setText('');
    setChosen('');
    input.current?.focus();
  }, [open]);

  const items = useMemo(
    () =>
      paletteItems(rooms, {
        openPage,
        newSessionHref,
        newSessionHint: `${MOD_KEY}N`,
        theme: resolvedTheme,
        setTheme,
      }),
    [rooms, openPage, newSessionHref, resolvedTheme, setTheme],
  );
  const found = useMemo(() => rankItems(items, text), [items, text]);
  const { rows, height } = useMemo(() => layOut(found), [found]);
  const cursor = Math.max(
    found.findIndex(({ id }) => id === chosen),
    0,
  );

  const near = rows.filter(
    ({ top }) => top >= scrolled - OVERSCAN && top < scrolled + MAX_SHARE * innerHeight + OVERSCAN,
  );

  const moveTo = (next: number) => {
    const row = rows.find((each) => 'item' in each && each.index === next);
    if (!row || !list.current) return;
    setChosen(found[next]!.id);
    reveal(list.current, row, next === 0);
  };
  const run = (item: PaletteItem | undefined, newWindow: boolean) => {
    if (!item) return;
    onClose();
    item.run(newWindow);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'ArrowDown') moveTo(cursor + 1);
    else if (event.key === 'ArrowUp') moveTo(cursor - 1);
    else if (event.key === 'Enter') run(found[cursor], event.metaKey || event.ctrlKey);
    else return;
    event.preventDefault();
  };

  // A screen reader hears of another entry only by another id.
  const optionId = (item: PaletteItem) => `${listId}-${item.id}`;
  return (
    <>
      <div className="flex h-11 shrink-0 items-center gap-2.5 border-b border-line px-3.5">
        <Search size={16} className="shrink-0 text-muted" />
        <input
          ref={input}
          role="combobox"
          aria-expanded
          aria-controls={listId}
          aria-activedescendant={found[cursor] && optionId(found[cursor])}
          aria-label="Go to"
          placeholder="Go to a session, page, or action…"
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            setChosen('');
            if (scrolled) list.current?.scrollTo(0, 0);
            setScrolled(0);
          }}
          onKeyDown={onKeyDown}
          className="h-full min-w-0 flex-1 bg-transparent text-md text-ink"
        />
      </div>
      <div
        ref={list}
        onScroll={(event) => setScrolled(event.currentTarget.scrollTop)}
        className="min-h-0 flex-1 overflow-y-auto p-1.5"
      >
        <div role="listbox" id={listId} aria-label="Results" className="relative" style={{ height }}>
          {near.map((row) => {
            const place = { top: row.top, height: row.height };
            if ('heading' in row) {
              return (
                <div
                  key={row.top}
                  role="presentation"
                  className="absolute inset-x-0 flex items-end px-2 pb-1"
                  style={place}
                >
                  <Label>{row.heading}</Label>
                </div>
              );
            }
            const { icon: Icon, label, hint } = row.item;
            return (
              <button
                key={row.item.id}
                type="button"
                role="option"
                tabIndex={-1}
                id={optionId(row.item)}
                aria-selected={row.index === cursor}
                // A list that scrolls under a resting mouse isn't a move.
                onMouseMove={({ movementX, movementY }) => (movementX || movementY) && setChosen(row.item.id)}
                onClick={(event) => run(row.item, event.metaKey || event.ctrlKey)}
                className={cn(
                  'absolute inset-x-0 flex items-center gap-2.5 rounded-md px-2 text-left text-secondary',
                  row.index === cursor && 'bg-control text-ink',
                )}
                style={place}
              >
                <Icon size={16} />
                <span className="min-w-0 flex-1 truncate">{label}</span>
                {hint && <span className="shrink-0 text-xs text-faint">{hint}</span>}
              </button>
            );
          })}
        </div>
        {found.length === 0 && <p className="py-8 text-center text-muted">No matches</p>}
        {failure && rooms.length === 0 && <p className="px-2 py-1.5 text-sm text-danger-text">{failure}</p>}
      </div>
    </>
  );
}
