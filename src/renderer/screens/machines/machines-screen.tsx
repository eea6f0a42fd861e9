/*
 * Draws the machines page for the current workspace: personal machines, team machines, setup
 * tokens, and above them the drawer or the add dialog. The outer component reads the workspace and
 * worker status and keeps the sort order; the body, remounted per workspace, loads the data
 * through one hook and keeps what is open. Cards are drawn from a deferred copy of that data,
 * while drawer and dialog read the latest. Changes go back through the hook's functions, so page
 * and drawer share one list.
 */
import { Building2, Plus } from 'lucide-react';
import { useDeferredValue, useMemo, useState } from 'react';
import type { Machine } from '../../../common/workspaces';
import { Banner } from '../../kit/banner';
import { Button } from '../../kit/button';
import { Choice } from '../../kit/choice';
import { LoadError } from '../../kit/load-error';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { Spinner } from '../../kit/spinner';
import { useWorkspaceScope } from '../../state/use-workspace-scope';
import { useWorkerStatus, WORKER_OFF } from '../../state/worker-status';
import { LeftForWorkspaces } from '../../widgets/drafts/left-in-list';
import { type MachineSort, sortMachines } from '../../widgets/machines/machine-ui';
import { PausedNotice } from '../../widgets/machines/paused-notice';
import { useFreshTools } from '../../widgets/machines/use-machines';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { AddMachineDialog } from './add/add-machine-dialog';
import { MachineDetailDrawer } from './drawer/machine-detail-drawer';
import { MachinesEmptyState, TeamEmptyState } from './empty-states';
import { MachineCard } from './machine-card';
import { SectionTitle } from './section-title';
import { SetupTokensList } from './setup-tokens-list';
import { useMachinesOverview } from './use-machines-overview';

const SORTS: [MachineSort, string][] = [
  ['recent', 'Recently seen'],
  ['free', 'Most free space'],
  ['busy', 'Least busy'],
];

export function MachinesScreen() {
  const workspace = useWorkspaceScope();
  const { workerId, state, message } = useWorkerStatus(WORKER_OFF);
  // Kept out here because a change of workspace remounts the body, which would set the order back
  // to 'recent'.
  const [sort, setSort] = useState<MachineSort>('recent');
  const { scope, activeOrg } = workspace;
  return (
    <DashboardShell workspace={workspace}>
      <MachinesBody
        // Cards, drawer and dialog belong to one workspace.
        key={scope}
        teamId={scope === 'personal' ? null : scope}
        orgName={activeOrg?.name ?? 'this workspace'}
        thisMachineId={workerId}
        whyNoMachine={state === 'error' && !workerId ? message : undefined}
        sort={sort}
        onSort={setSort}
      />
    </DashboardShell>
  );
}

interface BodyProps {
  /**
   * Null in the personal scope, where the team section isn't drawn.
   */
  teamId: string | null;
  orgName: string;
  thisMachineId?: string | null;
  /** Why agents can't run on this computer, though they are to. */
  whyNoMachine?: string;
  sort: MachineSort;
  onSort: (sort: MachineSort) => void;
}

function MachinesBody({ teamId, orgName, thisMachineId, whyNoMachine, sort, onSort }: BodyProps) {
  const { data, error, load, rename, replaceMachine, dropMachine, dropToken } = useMachinesOverview(teamId);
  useFreshTools();
  const [openId, setOpenId] = useState<string | null>(null);
  const [adding, setAdding] = useState(false);
  // Hundreds of cards are drawn in slices, between which the window stays responsive.
  const overview = useDeferredValue(data);
  // The select shows the new order at once from sort, while the cards follow in a later render
  // that can be interrupted.
  const mode = useDeferredValue(sort);
  // The first render after a change still has the old deferred values, so the memo spares it the
  // sorting. Before anything has loaded it sorts an empty list.
  const sorted = useMemo(
    () => sortMachines(overview?.machines ?? [], thisMachineId, mode),
    [overview, thisMachineId, mode],
  );
  // Filtering keeps the order, so both groups stay sorted.
  const personal = sorted.filter(({ kind }) => kind === 'personal');
  const team = sorted.filter(({ kind }) => kind === 'team');
  // Looked up by id on each render, so the drawer gets the newest state of the machine and not the
  // one it was opened with. If the machine leaves the list, this is undefined and the drawer goes
  // away.
  const opened = data?.machines.find(({ id }) => id === openId);
  const add = () => setAdding(true);

  // Shared by both groups. It passes setOpenId and rename as they are, not wrapped in new
  // functions per render, which would work against the comparison that lets a card skip drawing.
  const cards = (machines: Machine[]) => (
    <div className="grid gap-3 grid-cols-1 @3xl:grid-cols-2 @min-[1090px]:grid-cols-3">
      {machines.map((machine) => (
        <MachineCard
          key={machine.id}
          machine={machine}
          isThisComputer={machine.id === thisMachineId}
          onOpen={setOpenId}
          onRename={rename}
        />
      ))}
    </div>
  );

  // An error can stand above a list loaded earlier, so a failed poll doesn't empty the page. The
  // spinner needs both to be missing, and the empty states wait for loaded data, as before that an
  // empty list says nothing. A team count of 0 becomes undefined, so no number is passed to the
  // title.
  return (
    <div className={PAGE_COLUMN_CLASS}>
      <PageHeader
        title="Machines"
        description={
          <>
            Computers and VMs that run your local agents.{' '}
            {sorted.length > 0 && <span className="text-secondary tabular-nums">{activity(sorted)}</span>}
          </>
        }
        actions={
          <>
            <Choice aria-label="Sort" value={sort} options={SORTS} onChange={onSort} boxClassName="w-38" />
            <Button variant="primary" icon={Plus} onClick={add}>
              Add machine
            </Button>
          </>
        }
      />
      <LeftForWorkspaces kind="machine" />
      <div className="flex flex-col gap-6">
        <PausedNotice />
        {whyNoMachine && <Banner tone="warning">Agents can’t run on this computer. {whyNoMachine}</Banner>}
        {error && <LoadError message={error} onRetry={load} />}
        {!overview && !error && <Spinner>Loading machines…</Spinner>}
        {overview && personal.length === 0 && <MachinesEmptyState onAdd={add} />}
        {personal.length > 0 && (
          <section>
            <SectionTitle count={personal.length}>Your machines</SectionTitle>
            {cards(personal)}
          </section>
        )}
        {overview && teamId && (
          <section>
            <SectionTitle count={team.length || undefined}>
              <Building2 size={12} className="shrink-0" />
              <span className="shrink-0">Team machines</span>{' '}
              <span className="truncate font-normal tracking-normal normal-case">· shared with {orgName}</span>
            </SectionTitle>
            {team.length > 0 ? (
              cards(team)
            ) : (
              <TeamEmptyState canAdd={overview.canAddTeam} orgName={orgName} onAdd={add} />
            )}
          </section>
        )}
        {overview && overview.tokens.length > 0 && (
          <section>
            <SectionTitle count={overview.tokens.length}>Waiting to connect</SectionTitle>
            <SetupTokensList tokens={overview.tokens} onRevoked={dropToken} />
          </section>
        )}
      </div>
      {opened && (
        <MachineDetailDrawer
          key={opened.id}
          machine={opened}
          isThisComputer={opened.id === thisMachineId}
          onClose={() => setOpenId(null)}
          onRename={rename}
          onRemoved={() => {
            // Cleared as well as dropped from the list: with the id left here, the drawer would
            // open again by itself if a later load still held the machine.
            setOpenId(null);
            dropMachine(opened.id);
          }}
          onUpdated={replaceMachine}
        />
      )}
      {adding && (
        <AddMachineDialog
          orgId={teamId}
          orgName={teamId && orgName}
          canAddTeam={data?.canAddTeam ?? false}
          onClose={() => setAdding(false)}
          onChanged={load}
        />
      )}
    </div>
  );
}

function activity(machines: Machine[]): string {
  // Runs of offline machines are left out of the sum. Two machines online with 1 and 2 runs and
  // one offline with 4 give “2 online · 3 running”; with no runs it is just “2 online”.
  const online = machines.filter((machine) => machine.online);
  const running = online.reduce((sum, { activeRuns }) => sum + activeRuns, 0);
  return `${online.length} online${running > 0 ? ` · ${running} running` : ''}`;
}
