/*
 * Renders the knowledge page for a signed-in user. The body takes the workspace, the search and
 * the opened memory's id from one hook, derives the tab from the search, and hands these to the
 * tabs, whose tab choice goes back through `setParams`. Without an `orgId` a waiting view stands
 * in their place. `LeftInList` and the tabs are keyed by `orgId`, so a change of workspace mounts
 * both afresh and drops their local state.
 */
import { getMemory } from '../../api/memories';
import { Refusal } from '../../api/request';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { canManageOrg } from '../../state/workspace-roles';
import { LeftInList } from '../../widgets/drafts/left-in-list';
import { useMemoryService } from '../../widgets/memory/use-memory-service';
import { AwaitedWorkspace } from '../../widgets/page/awaited-workspace';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { SignedIn } from '../../widgets/page/signed-in';
import { KnowledgeTabs } from './knowledge/knowledge-tabs';
import { tabOf } from './knowledge/tabs';
import { useMemoryPage } from './use-memory-page';

/** An archived memory takes no changes any more. One that isn't found may be another workspace's. */
async function askIfOpen(orgId: string, id: string): Promise<void> {
  // A failed lookup turns into null and passes, as does a memory with another status; only one
  // that was read and found archived is refused.
  const memory = await getMemory(orgId, id).catch(() => null);
  if (memory?.status === 'archived') throw new Refusal('That memory was archived.', 404);
}

/** Where a workspace looks after its team memory. */
export const KnowledgePage = () => (
  <SignedIn path="/knowledge" waiting={null}>
    {() => <KnowledgeBody />}
  </SignedIn>
);

function KnowledgeBody() {
  const { workspace, search, setParams, openId } = useMemoryPage('memory');
  const { orgId, selectScope } = workspace;
  const tab = tabOf(search);
  const hasService = useMemoryService(orgId);
  return (
    <DashboardShell
      workspace={workspace}
      onSelectScope={(scope) => {
        // `tab` was derived before the switch and is written back, so the choice of tab carries
        // over to the new scope.
        selectScope(scope);
        // The workspace and the memory that the address names are the former ones.
        setParams({ org: null, memory: null, tab });
      }}
    >
      <div className={PAGE_COLUMN_CLASS}>
        <PageHeader
          title="Knowledge"
          description={`The team brain every agent reads from — workspace decisions, repository facts, room handoffs, and your personal notes${hasService ? ', stored in Supermemory' : ''}.`}
        />
        {orgId && <LeftInList key={orgId} kind="memory" listed={[]} ask={(id) => askIfOpen(orgId, id)} />}
        {orgId ? (
          <KnowledgeTabs
            key={orgId}
            orgId={orgId}
            canManage={canManageOrg(workspace.activeOrg?.role)}
            tab={tab}
            memoryId={openId ?? undefined}
            onSelectTab={(next) => setParams({ tab: next })}
          />
        ) : (
          <AwaitedWorkspace />
        )}
      </div>
    </DashboardShell>
  );
}
