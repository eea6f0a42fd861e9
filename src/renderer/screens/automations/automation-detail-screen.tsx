import { X } from 'lucide-react';
import { type AutomationSnapshot, isLiveRun, isSendableDraft } from '../../../common/automations';
import { useParams } from '../../api/tab-nav';
import { type WorkspaceScope, writeSelectedWorkspace } from '../../api/workspace-scope';
import { Banner } from '../../kit/banner';
import { Breadcrumb } from '../../kit/breadcrumb';
import { ButtonLink } from '../../kit/button-link';
import { DeadEnd } from '../../kit/dead-end';
import { IconButton } from '../../kit/icon-button';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageLoading } from '../../kit/page-loading';
import { Tabs } from '../../kit/tabs';
import { composeHref } from '../../navigation/compose-href';
import { useRouter } from '../../navigation/router';
import { useOrgs } from '../../state/orgs-store';
import { scopeOf } from '../../state/scope-of';
import { useSelectWorkspaceOnce } from '../../state/use-select-workspace-once';
import { LeftBehind } from '../../widgets/drafts/draft-note';
import { RecordShell } from '../../widgets/page/dashboard-shell';
import { ActivityPanel } from './detail/activity-panel';
import { ApprovalsPanel } from './detail/approvals-panel';
import { AutomationHeader } from './detail/automation-header';
import { DraftsPanel } from './detail/drafts-panel';
import {
  HeldWrites,
  LatestResult,
  LostSkills,
  SharedOnlyNote,
  SkillUpdates,
  TrackingDocCard,
} from './detail/overview-cards';
import { RunsPanel } from './detail/runs-panel';
import { AutomationSettingsPanel } from './detail/settings-panel';
import { TriggersPanel } from './detail/triggers-panel';
import { type AutomationControls, useAutomation } from './detail/use-automation';
import { useDetailView } from './detail/use-detail-view';

export function AutomationDetailScreen() {
  const { id = '' } = useParams();
  return <AutomationDetailBody key={id} id={id} />;
}

/** One automation: its state and settings, its runs, and what waits for a person. */
function AutomationDetailBody({ id }: { id: string }) {
  const router = useRouter();
  const { resource, controls } = useAutomation(id);
  const snapshot = resource.data;
  useSelectWorkspaceOnce(snapshot ? scopeOf(snapshot.automation.orgId) : undefined);
  if (resource.loading) return <PageLoading>Loading automation…</PageLoading>;

  const selectScope = (scope: WorkspaceScope) => {
    writeSelectedWorkspace(scope);
    // Unsaved edits wait here for their writer.
    router.push('/automations');
  };
  return (
    <RecordShell onSelectScope={selectScope} createHref={composeHref(snapshot?.automation.orgId ?? undefined)}>
      <div className={PAGE_COLUMN_CLASS}>
        {snapshot ? (
          <Details snapshot={snapshot} controls={controls} />
        ) : (
          <>
            <DeadEnd title="Automation unavailable" reason={resource.error}>
              <ButtonLink href="/automations">Back to automations</ButtonLink>
            </DeadEnd>
            <LeftBehind place={`automation:${id}`} isMarkdown={(rest) => rest === ''} />
          </>
        )}
      </div>
    </RecordShell>
  );
}

interface DetailsProps {
  snapshot: AutomationSnapshot;
  controls: AutomationControls;
}

function Details({ snapshot, controls }: DetailsProps) {
  const { automation, runs, triggers, approvals, drafts = [] } = snapshot;
  const view = useDetailView(runs[0]?.id);
  const personalId = useOrgs().find(({ isPersonal }) => isPersonal)?.id;
  const panel = { snapshot, controls };
  const orgId = automation.orgId ?? personalId;
  const openDrafts = drafts.filter(isSendableDraft).length;
  return (
    <>
      <Breadcrumb crumbs={[{ label: 'Automations', href: '/automations' }, { label: automation.name }]} />
      <AutomationHeader {...panel} openDrafts={openDrafts} tab={view.tab} onOpenTab={view.openTab} />
      {controls.error && (
        // It stays in view: "Save changes" lies far below it.
        <div className="sticky top-2 z-30 mb-3 rounded-md bg-page">
          <Banner
            tone="danger"
            className="py-1 pr-1"
            action={<IconButton size="sm" icon={X} label="Dismiss error" tooltip="" onClick={controls.dismissError} />}
          >
            {controls.error}
          </Banner>
        </div>
      )}
      <Tabs
        label="Automation"
        active={view.tab}
        onChange={view.openTab}
        tabs={[
          { id: 'overview', label: 'Overview' },
          { id: 'runs', label: 'Runs', count: runs.filter(({ status }) => isLiveRun(status)).length },
          { id: 'triggers', label: 'Triggers', count: triggers.length },
          { id: 'drafts', label: 'Drafts', count: openDrafts },
          { id: 'approvals', label: 'Approvals', count: approvals.length },
          { id: 'activity', label: 'Activity' },
        ]}
      />
      <div className="mt-4 flex flex-col gap-6">
        {(view.tab === 'overview' || view.tab === 'approvals') && <HeldWrites {...panel} />}
        {view.tab === 'overview' && (
          <>
            <SharedOnlyNote {...panel} />
            <LostSkills {...panel} />
            <SkillUpdates {...panel} />
            {snapshot.trackingDoc && <TrackingDocCard doc={snapshot.trackingDoc} />}
            <LatestResult runs={runs} onOpenRun={view.openRun} />
            <AutomationSettingsPanel {...panel} orgId={orgId} />
          </>
        )}
        {view.tab === 'runs' && (
          <RunsPanel {...panel} orgId={orgId} expandedRunId={view.runId} onExpand={view.toggleRun} />
        )}
        {view.tab === 'triggers' && <TriggersPanel {...panel} orgId={orgId} />}
        {view.tab === 'drafts' && <DraftsPanel {...panel} />}
        {view.tab === 'approvals' && <ApprovalsPanel {...panel} />}
        {view.tab === 'activity' && <ActivityPanel automationId={automation.id} newest={snapshot.events} />}
      </div>
    </>
  );
}
