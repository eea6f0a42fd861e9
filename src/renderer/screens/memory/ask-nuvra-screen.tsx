import { useEffect, useState } from 'react';
import { query } from '../../api/request';
import { type ArdixContext, onArdixContext, takeArdixContext } from '../../chat/ardix/ardix-context';
import { AgentMark } from '../../kit/brand/agent-mark';
import { useOnView } from '../../lib/on-view';
import { createStore, type Store } from '../../lib/store';
import { useRouter } from '../../navigation/router';
import { canManageOrg } from '../../state/workspace-roles';
import { NewTeamCard } from '../../widgets/page/create-team-card';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { AskView } from './ask/ask-view';
import { SignedIn } from './signed-in';
import { useMemoryPage } from './use-memory-page';

/** Where a member asks Ardix and reads the answers with their sources. */
export const AskNuvraScreen = () => (
  <SignedIn path="/ask">
    <AskNuvraBody />
  </SignedIn>
);

/** What was handed over for the next question. Only the screen on view takes it. */
function usePinnedContext(): Store<ArdixContext | null> {
  const [pinned] = useState(() => createStore<ArdixContext | null>(null));
  const isOnView = useOnView();
  useEffect(() => {
    if (!isOnView) return;
    pinned.set(takeArdixContext() ?? pinned.get());
    return onArdixContext((context) => pinned.set(takeArdixContext() ?? context));
  }, [isOnView, pinned]);
  return pinned;
}

function AskNuvraBody() {
  const { workspace, shell, openId } = useMemoryPage('thread');
  const { orgId, scope, selectScope } = workspace;
  const router = useRouter();
  const pinned = usePinnedContext();
  return (
    <DashboardShell
      {...shell}
      className="h-full"
      onSelectScope={(next) => {
        selectScope(next);
        if (next !== scope) router.replace(`/ask${query({ org: next === 'personal' ? null : next })}`);
      }}
    >
      {orgId ? (
        <AskView
          key={orgId}
          orgId={orgId}
          threadId={openId}
          canManage={canManageOrg(workspace.activeOrg?.role)}
          pinned={pinned}
        />
      ) : (
        <div className="mx-auto max-w-lg px-5 pt-24">
          <div className="flex flex-col items-center gap-1 rounded-xl border border-dashed border-line-strong px-6 py-10 text-center">
            <AgentMark size={56} className="mb-3" />
            <h1 className="text-lg font-medium text-ink">Ardix lives in a workspace</h1>
            <p className="text-muted">
              Switch to a team workspace in the sidebar (or create one) to ask its company brain.
            </p>
          </div>
        </div>
      )}
      <NewTeamCard workspace={workspace} />
    </DashboardShell>
  );
}
