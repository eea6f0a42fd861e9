/*
 * Shows one swarm and keeps the state that its parts share: the layout, the open tab and which
 * panels are unfolded. The snapshot from useSwarm feeds the header, banner, figures and tabs, and
 * what the user does goes back through `controls`, or through a reload after a post. The banner
 * can open a tab or the panel for another place, so both states live here and not in those parts.
 * Text that wasn't sent decides whether a change of workspace may leave the page.
 */
import { useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { canStopSwarm } from '../../../common/swarms';
import { useParams } from '../../api/tab-nav';
import { type WorkspaceScope, writeSelectedWorkspace } from '../../api/workspace-scope';
import { Banner } from '../../kit/banner';
import { Breadcrumb } from '../../kit/breadcrumb';
import { LoadError } from '../../kit/load-error';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageLoading } from '../../kit/page-loading';
import { composeHref } from '../../navigation/compose-href';
import { useRouter } from '../../navigation/router';
import { useNoticesSeen } from '../../state/notifications';
import { LeftBehind, StrandedText } from '../../widgets/drafts/draft-note';
import { RecordShell } from '../../widgets/page/dashboard-shell';
import { PlacePanel } from './detail/place-panel';
import { SceneLayout } from './detail/scene-layout';
import { SettingsPanel } from './detail/settings-panel';
import { SwarmBanner, useApprovalNote } from './detail/swarm-banners';
import { swarmCounts } from './detail/swarm-counts';
import { SwarmHeader } from './detail/swarm-header';
import { Mission, SwarmStats } from './detail/swarm-overview';
import { type SwarmTab, SwarmTabs } from './detail/swarm-tabs';
import { useSwarm } from './detail/use-swarm';
import { useTimeTicks } from './model/relative-time';
import type { SwarmLayout } from './model/swarm-marks';
import { useHasDirective } from './tabs/board-composer';

const LIST = { label: 'Swarms', href: '/swarms' };

/** One swarm: its state, what can be done with it and what it has produced, as cards or in 3-D. */
export function SwarmDetailPage() {
  const { id = '' } = useParams();
  const router = useRouter();
  const { resource, actionError, controls } = useSwarm(id);
  const snapshot = resource.data;
  // Counting again waits for a new snapshot object, so unfolding a panel or changing tabs costs
  // nothing here. Without a snapshot the counts are null as well, which the cards check before
  // they draw.
  const counts = useMemo(() => snapshot && swarmCounts(snapshot), [snapshot]);
  const [layout, setLayout] = useState<SwarmLayout>('cards');
  // Held above the tabs, so the choice is still there after a visit to the 3-D scene, which
  // unmounts them.
  const [tab, setTab] = useState<SwarmTab>('board');
  const [isMissionOpen, setMissionOpen] = useState(false);
  const [isSettingsOpen, setSettingsOpen] = useState(false);
  // Asks for the panel but doesn't ensure it: the viewer must also be allowed to edit and the
  // swarm must still be one that can be stopped. Otherwise the banner stands in its place, even
  // while this is true.
  const [isPlaceOpen, setPlaceOpen] = useState(false);
  const hasUnsentPost = useHasDirective(id);
  const note = useApprovalNote(id);
  const tabs = useRef<HTMLDivElement>(null);
  useTimeTicks();
  useNoticesSeen(`/swarms/${id}`);
  // Has to stay below the hooks. Returning before one of them would change their number between
  // the loading render and the next, which React refuses.
  if (resource.loading) return <PageLoading>Loading swarm…</PageLoading>;

  // The choice of workspace is saved in either case. What depends on unsent text is whether the
  // page then goes back to the list.
  const selectScope = (scope: WorkspaceScope) => {
    writeSelectedWorkspace(scope);
    // An unsent note holds the page only while approval is awaited, when it can still go along
    // with a decision. In other states StrandedText gets it.
    const awaitsNote = snapshot?.swarm.status === 'awaiting_approval';
    if (!hasUnsentPost && !(awaitsNote && note.isUnsent)) router.push(LIST.href);
  };
  const openTab = (next: SwarmTab) => {
    // The tab must be in the DOM before the next lines look for its text field. A plain setTab
    // would render after this handler, and coming from Tasks the query would find no board to
    // focus.
    flushSync(() => setTab(next));
    // The board is opened to answer on it.
    tabs.current?.querySelector('textarea')?.focus({ preventScroll: true });
    // In a low window the tabs lie below the view, and the board may be open already.
    tabs.current?.scrollIntoView({ behavior: 'smooth' });
  };
  // Built once for three places: the scene, the cards and the page without a snapshot. An action's
  // error with the same words as the load error is shown once, as the one that offers a retry.
  const errors = (
    <>
      {resource.error && <LoadError message={resource.error} onRetry={resource.reload} />}
      {actionError && actionError !== resource.error && <Banner tone="danger">{actionError}</Banner>}
    </>
  );

  // A failed first load leaves no snapshot, so the scene can't be drawn and the page falls back to
  // the breadcrumb, the error and the drafts left behind for this swarm. With a snapshot, a failed
  // reload shows its error beside the data.
  return (
    <RecordShell onSelectScope={selectScope} createHref={composeHref(snapshot?.swarm.orgId)}>
      {snapshot && layout === 'scene' ? (
        <SceneLayout snapshot={snapshot} errors={errors} onExit={() => setLayout('cards')} />
      ) : (
        <div className={PAGE_COLUMN_CLASS}>
          <Breadcrumb crumbs={snapshot ? [LIST, { label: snapshot.swarm.title }] : [LIST]} />
          {snapshot && counts ? (
            <div className="flex flex-col gap-3 pt-1 @3xl:gap-4">
              <SwarmHeader
                snapshot={snapshot}
                controls={controls}
                onLayoutChange={setLayout}
                isSettingsOpen={isSettingsOpen}
                onToggleSettings={() => setSettingsOpen(!isSettingsOpen)}
              />
              {errors}
              {isSettingsOpen && snapshot.canEdit && (
                <SettingsPanel
                  swarm={snapshot.swarm}
                  controls={controls}
                  onChoosePlace={() => setPlaceOpen(!isPlaceOpen)}
                />
              )}
              {isPlaceOpen && snapshot.canEdit && canStopSwarm(snapshot.swarm.status) ? (
                <PlacePanel swarm={snapshot.swarm} onMove={controls.move} onClose={() => setPlaceOpen(false)} />
              ) : (
                <SwarmBanner
                  snapshot={snapshot}
                  controls={controls}
                  onOpenTab={openTab}
                  onChoosePlace={() => setPlaceOpen(true)}
                />
              )}
              {snapshot.swarm.status !== 'awaiting_approval' && <StrandedText draft={note} text={note.value.text} />}
              {/* A short goal is the title already. */}
              {snapshot.swarm.goal.trim() !== snapshot.swarm.title && (
                <Mission
                  goal={snapshot.swarm.goal}
                  isOpen={isMissionOpen}
                  onToggle={() => setMissionOpen(!isMissionOpen)}
                />
              )}
              <SwarmStats snapshot={snapshot} counts={counts} />
              <SwarmTabs
                ref={tabs}
                snapshot={snapshot}
                counts={counts}
                tab={tab}
                onTabChange={setTab}
                // One that has ended takes no posts. What is being written stays, to be copied.
                canPost={snapshot.canEdit && (canStopSwarm(snapshot.swarm.status) || hasUnsentPost)}
                onPosted={resource.reload}
              />
            </div>
          ) : (
            <>
              {errors}
              <LeftBehind place={`swarm:${id}:`} />
            </>
          )}
        </div>
      )}
    </RecordShell>
  );
}
