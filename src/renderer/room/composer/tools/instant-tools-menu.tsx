/*
 * Lets a person search hosted apps, switch them on or off for a room and unfold their prices.
 * Typed text settles first, then becomes part of the key under which apps are fetched; the results
 * are also remembered for the chips. Switching goes through `run`, and the returned room state is
 * written to the shared `state` resource, from which the toggles are drawn. Prices are loaded per
 * app when its row unfolds and kept while the menu is mounted.
 */
import { useEffect, useState } from 'react';
import type { InstantApp, InstantTool, RoomInstantState } from '../../../../common/hosted-apps';
import { fetchInstantTools, searchInstantApps, setRoomInstant } from '../../../api/integrations';
import { Toggle } from '../../../kit/toggle';
import { type Resource, useResource } from '../../../lib/resource';
import { useActions } from '../../../lib/use-action';
import { useSettled } from '../../../lib/use-settled';
import { ProviderLogo } from '../../../widgets/logos/provider-logo';
import { ComposerPanel } from './composer-panel';
import { rememberApps } from './hosted-app-names';
import { PanelNote } from './panel-note';

/** People are given this long to type on before the apps are searched. */
const SEARCH_MS = 200;
/**
 * An unfolded row lists the first eight tools in the order received.
 */
const MAX_TOOLS = 8;

interface Props {
  orgId: string;
  roomId: string;
  /** The apps that are on in the room. */
  state: Resource<RoomInstantState>;
  onClose: () => void;
}

interface Prices {
  tools: InstantTool[];
  priceLabel?: string;
}

/** Outside apps that the agents of a room may use, with what they cost. */
export function InstantToolsMenu({ orgId, roomId, state, onClose }: Props) {
  const [search, setSearch] = useState('');
  const asked = useSettled(search.trim(), SEARCH_MS);
  // By app id. An entry is added on success, so an app whose prices failed to load is asked for
  // again the next time its row is unfolded.
  const [prices, setPrices] = useState<Record<string, Prices>>({});
  const [openApp, setOpenApp] = useState<string | null>(null);
  const { run, pending, error, setError } = useActions(`${orgId}/${roomId}`);
  const { reload } = state;
  // The room's state may have been loaded long before the menu opened. `void` keeps the effect
  // from returning the result of `reload`, which React would take for a cleanup function.
  useEffect(() => void reload(), [reload]);

  // A new search clears the error of an earlier action, which would otherwise hide the search's
  // own error, as it comes first in the panel's `error`.
  const apps = useResource(`${orgId} ${asked}`, async () => {
    setError('');
    const found = await searchInstantApps(orgId, asked);
    rememberApps(found);
    return found;
  });

  // A search that fails leaves the apps of the one before.
  const [listed, setListed] = useState(apps.data);
  // Set during render and guarded by identity, so the render repeats once per new result and then
  // settles.
  if (apps.data && apps.data !== listed) setListed(apps.data);

  // The row counts as open at once, but its list appears when the prices are there. Prices already
  // known are shown without a request.
  const showPrices = (toolkit: string) => {
    setOpenApp(toolkit);
    if (prices[toolkit]) return;
    void run(
      `prices of ${toolkit}`,
      'Couldn’t load prices',
      () => fetchInstantTools(orgId, toolkit),
      (found) => setPrices((known) => ({ ...known, [toolkit]: found })),
    );
  };
  // Runs under the bare toolkit id, which is what the row looks for in `pending` to disable its
  // toggle. Price loads use the key `prices of …`, so they leave the toggle usable.
  const turn = (toolkit: string, enabled: boolean) =>
    run(
      toolkit,
      'Couldn’t update hosted tools',
      () => setRoomInstant(orgId, roomId, toolkit, enabled),
      (next) => {
        // The toggle moves with this update and not with the click, so a refused change leaves it
        // where it was.
        state.update(() => next);
        if (enabled) showPrices(toolkit);
      },
    );

  // The last comparison covers the wait before a search starts: right after typing `fal`, `asked`
  // is still empty, and the old rows give way to the searching note. Both sides are trimmed, so a
  // trailing space alone starts nothing.
  const isSearching = apps.loading || state.loading || search.trim() !== asked;
  // Counts as allowed until the state is known, so the note about the admin doesn't show too
  // early.
  const isAllowed = state.data?.enabled ?? true;
  return (
    <ComposerPanel
      title="Hosted tools"
      closeLabel="Close hosted tools"
      onClose={onClose}
      search={search}
      onSearch={setSearch}
      searchPlaceholder="Search hosted apps, like Fal"
      error={error || apps.error || state.error}
      note={
        !isAllowed &&
        !isSearching &&
        'An admin needs to turn on Hosted tools in Integrations → Policy before this room can use them.'
      }
    >
      {isSearching && <PanelNote busy>Searching…</PanelNote>}
      {!isSearching && apps.data?.length === 0 && <PanelNote>No hosted apps match.</PanelNote>}
      {!isSearching &&
        listed?.map((app) => (
          <AppRow
            key={app.id}
            app={app}
            prices={prices[app.id]}
            isOpen={openApp === app.id}
            isOn={state.data?.toolkits.includes(app.id) ?? false}
            disabled={!isAllowed || pending.includes(app.id)}
            onOpen={() => (openApp === app.id ? setOpenApp(null) : showPrices(app.id))}
            onTurn={(on) => turn(app.id, on)}
          />
        ))}
    </ComposerPanel>
  );
}

interface RowProps {
  app: InstantApp;
  prices: Prices | undefined;
  isOpen: boolean;
  isOn: boolean;
  disabled: boolean;
  onOpen: () => void;
  onTurn: (on: boolean) => void;
}

/**
 * Keeps no state: the menu decides which row is open, so opening one closes another. The app's
 * price label stays visible on a folded row once its prices are known.
 */
function AppRow({ app, prices, isOpen, isOn, disabled, onOpen, onTurn }: RowProps) {
  return (
    <div className="rounded-sm hover:bg-control/50">
      <div className="flex h-10 items-center gap-2 pr-2">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={onOpen}
          className="flex h-full min-w-0 flex-1 items-center gap-2.5 rounded-sm pl-2 text-left"
        >
          <ProviderLogo id={app.id} logoUrl={app.logoUrl} size={18} />
          <span className="truncate text-ink">{app.name}</span>
          {prices?.priceLabel && <span className="ml-auto shrink-0 text-xs text-muted">{prices.priceLabel}</span>}
        </button>
        <Toggle
          checked={isOn}
          disabled={disabled}
          label={isOn ? `Turn off ${app.name}` : `Turn on ${app.name}`}
          onChange={onTurn}
        />
      </div>
      {isOpen && prices && (
        <ul className="pb-2 pl-9 text-xs text-muted">
          {prices.tools.slice(0, MAX_TOOLS).map(({ slug, priceLabel }) => (
            <li key={slug} className="flex gap-3 pr-3">
              <span className="min-w-0 flex-1 truncate font-mono">{slug}</span>
              <span className="shrink-0">{priceLabel || 'Price not published'}</span>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
