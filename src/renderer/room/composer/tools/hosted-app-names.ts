import { useEffect, useState } from 'react';
import type { InstantApp } from '../../../../common/hosted-apps';
import { searchInstantApps } from '../../../api/integrations';

type AppLook = Pick<InstantApp, 'name' | 'logoUrl'>;

/** Every hosted app that this window has come across, by its id. */
const appCache = new Map<string, AppLook>();

export function rememberApps(apps: readonly InstantApp[]): void {
  for (const { id, name, logoUrl } of apps) appCache.set(id, { name, logoUrl });
}

/** A readable name for an app that nobody knows more about. */
const prettyToolkit = (id: string): string =>
  id
    .replace(/[_-]+/g, ' ')
    .replace(/\b(ai|io|api)\b/gi, (word) => word.toUpperCase())
    .replace(/\b\w/g, (letter) => letter.toUpperCase());

/** Tells the looks of apps; those that the window doesn't know yet are looked up. */
export function useAppLooks(orgId: string, toolkits: readonly string[]): (id: string) => AppLook {
  const [, draw] = useState(0);
  const wanted = toolkits.join(' ');
  useEffect(() => {
    let gone = false;
    const unknown = wanted.split(' ').filter((id) => id && !appCache.has(id));
    if (unknown.length === 0) return;
    const searches = unknown.map(async (id) =>
      rememberApps((await searchInstantApps(orgId, id)).filter((app) => app.id === id)),
    );
    void Promise.allSettled(searches).then(() => gone || draw((count) => count + 1));
    return () => {
      gone = true;
    };
  }, [orgId, wanted]);
  return (id) => appCache.get(id) ?? { name: prettyToolkit(id), logoUrl: null };
}
