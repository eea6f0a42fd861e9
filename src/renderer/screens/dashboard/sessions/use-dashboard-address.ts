import { useEffect, useRef, useState } from 'react';
import { useSearchParams, useTabNav } from '../../../api/tab-nav';
import { readSelectedWorkspace, type WorkspaceScope } from '../../../api/workspace-scope';
import { useChangeSearch } from '../../../navigation/use-change-search';
import { reloadOrgs } from '../../../state/orgs-store';
import { scopeOf } from '../../../state/scope-of';
import { useWorkspaceScope } from '../../../state/use-workspace-scope';

const orgParameter = (scope: WorkspaceScope) => (scope === 'personal' ? null : scope);

/** What the dashboard's address asks for: a workspace, somebody's messages, a notice, a dialog, or to stay on the list. */
export function useDashboardAddress() {
  const search = useSearchParams();
  const changeSearch = useChangeSearch();
  const org = orgParameter(search.get('org') || 'personal');
  const [notice, setNotice] = useState('');
  /** Whether another page led here for the name of a new team. */
  const wasSentForTeam = useRef(false);
  const workspace = useWorkspaceScope(org ?? undefined, (team) => {
    wasSentForTeam.current = false;
    setNotice(`Created team “${team.name}”`);
  });
  const { scope, selectScope, setCreatingOrg } = workspace;

  useEffect(() => {
    if (org) selectScope(scopeOf(org));
    // A team that the person has lost gives way once the list says so.
    reloadOrgs().catch((error) => console.error('[workspaces] reload failed', error));
  }, [org, selectScope]);

  // Both are said once and leave the address, which would repeat them after the next start.
  const givenNotice = search.get('notice');
  const asksForTeam = search.get('newTeam') === '1';
  const [wasSentHere, setSentHere] = useState(false);
  useEffect(() => {
    if (!givenNotice && !asksForTeam) return;
    setSentHere(true);
    if (givenNotice) setNotice(givenNotice);
    if (asksForTeam) {
      wasSentForTeam.current = true;
      setCreatingOrg(true);
    }
    changeSearch({ notice: null, newTeam: null });
  }, [givenNotice, asksForTeam, changeSearch, setCreatingOrg]);

  const composing = search.get('compose') === '1';
  const { canGoBack, back } = useTabNav();
  /** Whether the dialog was opened on the list, which then stays under it. Else the page was opened for the dialog. */
  const opensHere = useRef(false);

  const setCompose = (open: boolean): void => {
    opensHere.current = open;
    // The dialog stores the workspace that is chosen in it: a team's list takes that back, the personal one follows.
    const next = open || scope !== 'personal' ? scope : scopeOf(readSelectedWorkspace());
    selectScope(next);
    changeSearch({ compose: open ? '1' : null, org: orgParameter(next) });
  };

  return {
    workspace,
    /** Whose direct messages are meant. Any session of the workspace shows them. */
    peerId: search.get('dm'),
    notice,
    setNotice,
    composing,
    staysOnList: search.get('all') === '1' || composing || wasSentHere || asksForTeam || Boolean(givenNotice),
    compose: () => setCompose(true),
    /** Whoever gives up is back where they came from. */
    cancelCompose(): void {
      const staysHere = !canGoBack || opensHere.current || search.get('all') === '1';
      if (staysHere) setCompose(false);
      else {
        selectScope(scope);
        back();
      }
    },
    cancelTeam(): void {
      setCreatingOrg(false);
      if (wasSentForTeam.current && canGoBack) back();
      wasSentForTeam.current = false;
    },
    select(next: WorkspaceScope): void {
      selectScope(next);
      // Else the next start would return to the former workspace.
      if (org) changeSearch({ org: orgParameter(next) });
    },
  };
}
