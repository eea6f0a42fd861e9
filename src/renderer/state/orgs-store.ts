import type { Org } from '../../common/workspaces';
import { fetchOrgs } from '../api/orgs';
import { Refusal } from '../api/request';
import { ORGS_CHANGE_EVENT, readSelectedWorkspace, type WorkspaceScope } from '../api/workspace-scope';
import { showToastOnceSeen } from '../kit/toast';
import { failureText } from '../lib/resource';
import { createStore, useStore } from '../lib/store';
import { canManageOrg } from './workspace-roles';

const store = createStore({ orgs: [] as Org[], error: '' });
/** The load whose answer counts. */
let running: Promise<Org[]> | null = null;

const change = (orgs: Org[], error = ''): void => store.set({ orgs, error });

/** The workspaces of the signed-in person, one list for the whole window: the last good one, empty until it came. */
export const useOrgs = (): Org[] => useStore(store, ({ orgs }) => orgs);

/** Whether the person is an owner or admin of that workspace; false while the list doesn't hold it. */
export const useCanManageOrg = (orgId: string): boolean =>
  useStore(store, ({ orgs }) => canManageOrg(orgs.find(({ id }) => id === orgId)?.role));

/** The sentence of the last load when it failed, else "". */
export const useOrgsError = (): string => useStore(store, ({ error }) => error);

/** Changes the list by hand, after an action. */
export function setOrgs(next: Org[] | ((orgs: Org[]) => Org[])): void {
  // A load that began earlier doesn't know of this change.
  running = null;
  change(typeof next === 'function' ? next(store.get().orgs) : next);
}

/** Nobody else tells a person who was put out of a team, or whose team somebody has deleted. */
function tellOfLostTeams(loaded: Org[]): void {
  const before = store.get().orgs;
  const lost = before.filter(({ id, isPersonal }) => !isPersonal && isLostTeam(id, loaded));
  const names = lost.length > 0 && new Intl.ListFormat('en').format(lost.map(({ name }) => `“${name}”`));
  const wasAway = before.length === 0 && isLostTeam(readSelectedWorkspace(), loaded);
  if (names || wasAway) showToastOnceSeen(`You are no longer in ${names || 'the team that you worked in last'}.`);
}

function load(): Promise<Org[]> {
  const own: Promise<Org[]> = fetchOrgs()
    .then(
      (answer) => {
        if (running === own) {
          tellOfLostTeams(answer);
          change(answer);
        }
        return answer;
      },
      (failure) => {
        if (running === own) change(store.get().orgs, failureText(failure));
        throw failure;
      },
    )
    .finally(() => {
      if (running === own) running = null;
    });
  running = own;
  return own;
}

/** Loads the list; all who ask while it is under way share the answer. A failure leaves the list as it was. */
export const reloadOrgs = (): Promise<Org[]> => running ?? load();

/**
 * An older server tells nobody who is put out of a team. For a refused request about one: once the list says so,
 * the window turns to the person's own.
 */
export function noticeLostTeam(failure: unknown): never {
  if (failure instanceof Refusal && [403, 404].includes(failure.status)) reloadOrgs().catch(() => {});
  throw failure;
}

/** With another person the list starts over. */
export function clearOrgs(): void {
  running = null;
  change([]);
}

/** Whether a scope names a team that a loaded list doesn't hold. */
export const isLostTeam = (scope: WorkspaceScope, loaded: Org[]): boolean =>
  loaded.length > 0 && scope !== 'personal' && !loaded.some((org) => org.id === scope);

window.addEventListener(ORGS_CHANGE_EVENT, () => {
  // Always a new question: one already under way may have been answered before the change.
  load().catch((error) => console.error('[workspaces] reload failed', error));
});
