import { type Dispatch, type SetStateAction, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { compareNames } from '../../common/names';
import type { Org } from '../../common/workspaces';
import { createOrg } from '../api/orgs';
import { readSelectedWorkspace, type WorkspaceScope, writeSelectedWorkspace } from '../api/workspace-scope';
import { showToastOnceSeen } from '../kit/toast';
import { useAction } from '../lib/use-action';
import { composeHref } from '../navigation/compose-href';
import { NO_TEXT, useDraft, useDraftKey } from './drafts';
import { isLostTeam, reloadOrgs, setOrgs, useOrgs } from './orgs-store';
import { scopeOf } from './scope-of';
import { entryOf, moveDraft, placesBelow } from './stored-drafts';

export interface WorkspaceScopeValue {
  /** Empty until loaded. */
  orgs: Org[];
  setOrgs: typeof setOrgs;
  scope: WorkspaceScope;
  /** Sets the page's scope and stores it as the person's choice. */
  selectScope: (scope: WorkspaceScope) => void;
  /** Whether the page shows its create-team card, and what stands in it. */
  creatingOrg: boolean;
  setCreatingOrg: Dispatch<SetStateAction<boolean>>;
  newOrgName: string;
  setNewOrgName: (name: string) => void;
  orgError: string;
  setOrgError: (error: string) => void;
  busyOrg: boolean;
  handleCreateOrg: () => Promise<void>;
  reloadOrgs: () => Promise<Org[]>;
  /** The workspace's id; for the personal one known only once the list is here. */
  orgId: string | undefined;
  personalOrg: Org | null;
  teamOrgs: Org[];
  activeOrg: Org | null;
  sessionCreateHref: string;
}

/**
 * The workspace that a page works on, with what it needs to create another one. It starts with `initial` (the page's
 * "org" parameter) or else with the person's choice, and learns of later choices through the page's scope handler.
 */
export function useWorkspaceScope(initial?: string, onCreated?: (team: Org) => void): WorkspaceScopeValue {
  const orgs = useOrgs();
  const start = () => scopeOf(initial || readSelectedWorkspace());
  const [scope, setScope] = useState(start);
  const [given, setGiven] = useState(initial);
  if (given !== initial) {
    setGiven(initial);
    setScope(start);
  }

  const [creatingOrg, setCreatingOrg] = useState(false);
  const { value: named, change, saved } = useDraft('team:new', NO_TEXT);
  const newOrgName = named.text;
  const { run, pending, error: orgError, setError: setOrgError } = useAction(null, 'Failed to create team');

  const selectScope = useCallback((next: WorkspaceScope) => {
    setScope(next);
    writeSelectedWorkspace(next);
  }, []);

  // A team that a new list no longer holds gives way to the personal workspace, with what was begun there. Only then: a
  // team that was joined a moment ago isn't in the former list yet.
  const mine = useDraftKey('');
  const checked = useRef(orgs);
  useEffect(() => {
    if (checked.current === orgs) return;
    const former = checked.current.map(({ id }) => id);
    checked.current = orgs;
    const lost = [scope, ...former].filter((id) => isLostTeam(id, orgs));
    if (lost.length === 0) return;
    const begun = placesBelow(mine).filter((place) => {
      // A memory of one of its things has no such place there.
      const own = place.replace(new RegExp(`:new:(?:${lost.join('|')})($|:(?:user$)?).*`), ':new:personal$1');
      const text = own !== place && entryOf(place);
      if (!text) return false;
      // The newer one may be under its writer's hands, so the form shows that, and the list the other.
      const other = entryOf(own);
      if (other && other.at < text.at) moveDraft(own, own.replace(':new:personal', `:new:pers_${other.at}`));
      moveDraft(place, own);
      return true;
    });
    if (begun.length > 0) {
      showToastOnceSeen('What you began in that team is in your personal workspace: in its forms, or above its lists.');
    }
    if (lost.includes(scope)) selectScope('personal');
  }, [orgs, scope, selectScope, mine]);

  // Once, as the card closes: what fails after that shows when it is opened again.
  const clearError = useEffectEvent(() => orgError && setOrgError(''));
  useEffect(() => {
    if (!creatingOrg) clearError();
  }, [creatingOrg]);

  const handleCreateOrg = async () => {
    const name = newOrgName.trim();
    if (!name) return setOrgError('Team name is required');
    await run(async () => {
      const org = await createOrg({ name });
      setOrgs((held) => [...held.filter(({ id }) => id !== org.id), org].sort((a, b) => compareNames(a.name, b.name)));
      setCreatingOrg(false);
      saved(named);
      selectScope(org.id);
      onCreated?.(org);
    });
  };

  const personalOrg = orgs.find((org) => org.isPersonal) ?? null;
  const personal = scope === 'personal';
  const orgId = personal ? personalOrg?.id : scope;
  return {
    orgs,
    setOrgs,
    scope,
    selectScope,
    creatingOrg,
    setCreatingOrg,
    newOrgName,
    setNewOrgName: (text) => change({ text }),
    orgError,
    setOrgError,
    busyOrg: pending,
    handleCreateOrg,
    reloadOrgs,
    orgId,
    personalOrg,
    teamOrgs: orgs.filter((org) => !org.isPersonal),
    activeOrg: personal ? personalOrg : (orgs.find((org) => org.id === scope) ?? null),
    sessionCreateHref: composeHref(orgId),
  };
}
