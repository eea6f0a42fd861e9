/*
 * Loads the hosted actions of an app on demand and lists them with their prices. The hook keeps an
 * entry for each app id, which goes from loading to the tools or to an error. The caller looks up
 * the entry and passes it to HostedActions, which draws it only while open.
 */
import { useState } from 'react';
import type { InstantTool } from '../../../../common/hosted-apps';
import { fetchInstantTools } from '../../../api/integrations';
import { Button } from '../../../kit/button';

const MAX_ACTIONS = 40;

type Entry = InstantTool[] | 'loading' | 'error';

/** The hosted actions of apps, each asked for once. */
export function useInstantTools(orgId: string) {
  const [entries, setEntries] = useState<ReadonlyMap<string, Entry>>(new Map());
  function load(id: string): void {
    // An entry of any kind stops another request, an error too, so a failed app isn't asked for
    // again while the hook stays mounted.
    if (entries.has(id)) return;
    // Copies the map held at that moment. Building on entries from this render would drop an app
    // that was answered in the meantime.
    const set = (entry: Entry) => setEntries((held) => new Map(held).set(id, entry));
    set('loading');
    fetchInstantTools(orgId, id).then(
      ({ tools }) => set(tools),
      () => set('error'),
    );
  }
  return { entries, load };
}

export function HostedActions({ isOpen, entry, onToggle }: { isOpen: boolean; entry?: Entry; onToggle: () => void }) {
  return (
    <div className="pr-4 pb-2 pl-16 text-sm">
      <Button variant="ghost" size="sm" className="-ml-2" aria-expanded={isOpen} onClick={onToggle}>
        {isOpen ? 'Hide hosted actions' : 'Hosted actions and prices'}
      </Button>
      {isOpen && <InstantActionList entry={entry} />}
    </div>
  );
}

/**
 * An app without an entry reads as loading.
 */
function InstantActionList({ entry = 'loading' }: { entry?: Entry }) {
  if (entry === 'loading') return <p className="animate-late text-muted">Loading prices…</p>;
  if (entry === 'error') return <p className="text-danger-text">Couldn’t load hosted actions.</p>;
  if (entry.length === 0) return <p className="text-muted">No hosted actions in this app.</p>;
  return (
    <ul>
      {entry.slice(0, MAX_ACTIONS).map(({ slug, priceLabel, write }) => (
        <li key={slug} className="flex justify-between gap-4 py-0.5">
          <span className="truncate font-mono text-secondary">{slug}</span>
          <span className="shrink-0 text-muted">{`${priceLabel || 'Price not published'}${write ? ' · write' : ''}`}</span>
        </li>
      ))}
    </ul>
  );
}
