import { useEffect } from 'react';
import { fullToolName, type IntegrationConnections } from '../../common/integrations';
import { normalizeIntegrationId } from '../../common/tool-names';
import { fetchConnections } from '../api/integrations';
import { createStore, useStore } from '../lib/store';

const FRESH_MS = 60_000;
/** A room's guest is refused every time, and rows mount all the time while they scroll. */
const RETRY_MS = 5000;

/** By a provider's id. All custom servers share one, so theirs stand under the full name of each of their tools. */
export type IntegrationLogos = ReadonlyMap<string, { name: string; iconUrl?: string }>;

const NONE: IntegrationLogos = new Map();
const store = createStore<Record<string, IntegrationLogos>>({});
/** When each workspace may be asked again. */
const dueAt = new Map<string, number>();

function logosOf({ org, personal }: IntegrationConnections): IntegrationLogos {
  const logos = new Map<string, { name: string; iconUrl?: string }>();
  for (const { provider, label, tools, providerLogoUrl } of [...org, ...personal]) {
    const keys =
      provider === 'custom'
        ? tools.map(({ name }) => fullToolName(provider, name))
        : [normalizeIntegrationId(provider)];
    for (const key of keys) logos.set(key, { name: label, iconUrl: providerLogoUrl || logos.get(key)?.iconUrl });
  }
  return logos;
}

/** Loads a workspace's connections, and lets its transcripts know of them. */
export async function loadConnections(orgId: string): Promise<IntegrationConnections> {
  dueAt.set(orgId, Date.now() + FRESH_MS);
  try {
    const connections = await fetchConnections(orgId);
    store.set({ ...store.get(), [orgId]: logosOf(connections) });
    return connections;
  } catch (error) {
    dueAt.set(orgId, Date.now() + RETRY_MS);
    throw error;
  }
}

/** The names and logos of a workspace's connections. One request serves all who show them. */
export function useIntegrationLogos(orgId: string | null): IntegrationLogos {
  useEffect(() => {
    // Without them a call still has its provider's own name and mark.
    if (orgId && Date.now() >= (dueAt.get(orgId) ?? 0)) loadConnections(orgId).catch(() => {});
  }, [orgId]);
  return useStore(store, (all) => (orgId && all[orgId]) || NONE);
}
