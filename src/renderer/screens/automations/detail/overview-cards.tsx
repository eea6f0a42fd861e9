/*
 * Holds the cards and notes of an automation's overview: its tracking doc, warnings about skills
 * and held writes, the offer to take it over, and its latest result. Each takes what it needs from
 * the snapshot or the runs, and most of them render nothing when there is nothing to say. The two
 * notes with a button send their request through `controls.act` and hide that button from people
 * without `canManage`, who still get to read the text.
 */
import { BookOpen, ShieldCheck, Users } from 'lucide-react';
import { Fragment } from 'react';
import type { Automation, AutomationRun, AutomationSnapshot, NamedSkill } from '../../../../common/automations';
import { takeOverAutomation, updateAutomationSkill } from '../../../api/automations';
import { DocGlyph } from '../../../content/files/doc-glyph';
import { Banner } from '../../../kit/banner';
import { Button } from '../../../kit/button';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { counted } from '../../../lib/counted';
import { useOpenDoc } from '../../../navigation/open-doc';
import { Link } from '../../../navigation/router';
import { formatDateTime } from '../../../widgets/automations/automation-labels';
import { TimeAgo } from '../../../widgets/automations/time-ago';
import { RunAbsence } from '../run/run-absence';
import { RunOutput } from '../run/run-output';
import type { PanelProps } from './use-automation';

/**
 * Gives an empty string without an organization, so the result can be appended to a path as it is.
 * The id is encoded because it becomes part of a query.
 */
const orgQuery = (orgId: string | null | undefined) => (orgId ? `?org=${encodeURIComponent(orgId)}` : '');

/**
 * Needs just the id and name, so `SkillUpdates` can pass a small object while `SharedOnlyNote`
 * passes the whole skill.
 */
const SkillLink = ({ skill, orgId }: { skill: Pick<NamedSkill, 'id' | 'name'>; orgId: Automation['orgId'] }) => (
  <Link href={`/skills/${encodeURIComponent(skill.id)}${orgQuery(orgId)}`} className="font-medium underline">
    {skill.name}
  </Link>
);

/** The doc that the automation keeps up to date across its runs. */
export function TrackingDocCard({ doc }: { doc: NonNullable<AutomationSnapshot['trackingDoc']> }) {
  const openDoc = useOpenDoc();
  return (
    <section>
      <SectionHeader title="Tracking doc" />
      <button
        type="button"
        onClick={() => openDoc(doc.id)}
        className="flex h-14 w-full items-center gap-3 rounded-lg border border-line bg-surface pr-4 pl-2.5 text-left transition-colors duration-(--time-hover) hover:bg-control/50"
      >
        <DocGlyph size={36} />
        <span className="min-w-0 flex-1">
          <span dir="auto" className="block truncate font-medium text-ink">
            {doc.title}
          </span>
          <span className="block text-sm text-muted">
            <TimeAgo prefix="Updated " time={doc.updatedAt} />
            {doc.version > 1 && ` · version ${doc.version}`}
          </span>
        </span>
        <span className="text-ui font-medium text-secondary">Open</span>
      </button>
    </section>
  );
}

/**
 * The snapshot carries the finished sentence, so its presence alone decides whether the banner
 * appears. `HeldWrites` works the same way.
 */
export const LostSkills = ({ snapshot: { lostSkills } }: PanelProps) =>
  lostSkills && (
    <Banner tone="warning" icon={BookOpen}>
      {lostSkills}
    </Banner>
  );

export const HeldWrites = ({ snapshot: { heldWrites } }: PanelProps) =>
  heldWrites && (
    <Banner tone="info" icon={ShieldCheck}>
      {heldWrites}
    </Banner>
  );

/** Runs go on with a skill as it was, until somebody who has looked at the new text takes it. */
export function SkillUpdates({ snapshot: { automation, skills = [], canManage }, controls }: PanelProps) {
  // A pinned revision of 0 means that runs don't read the skill yet. It is below every later
  // revision, so such a skill is listed here too.
  const outdated = skills.filter(({ pinnedRevision, latestRevision }) => latestRevision > pinnedRevision);
  // Pinned at 3 with 5 as the latest, the banner says that runs read the skill at v3 and that v5
  // is in the repository. The button sends the `latestRevision` shown here and not just "the
  // latest", so the request names the revision the person was told about.
  return outdated.map(({ id, name, pinnedRevision, latestRevision }) => (
    <Banner
      key={id}
      tone="info"
      icon={BookOpen}
      action={
        canManage && (
          <Button
            size="sm"
            busy={controls.isBusy(`skill:${id}`)}
            onClick={() => controls.act(`skill:${id}`, () => updateAutomationSkill(automation.id, id, latestRevision))}
          >
            Update
          </Button>
        )
      }
    >
      {pinnedRevision > 0 ? 'Runs read' : 'Runs don’t read'} <SkillLink skill={{ id, name }} orgId={automation.orgId} />{' '}
      {pinnedRevision > 0 ? `at v${pinnedRevision}` : 'yet'}. v{latestRevision} is in the repository.
    </Banner>
  ));
}

/** Whoever takes it over lends the runs their own accounts, and has read what others decided. */
export function SharedOnlyNote({ snapshot, controls }: PanelProps) {
  // `skills` may be absent from the snapshot; the empty default lets the length checks and the
  // `map` below work without a guard.
  const { automation, skills = [], sharedOnly, canManage } = snapshot;
  // The server's sentence decides whether the note exists. The advice to read first and the list
  // of skills are added only for somebody who could press the button.
  if (!sharedOnly) return null;
  return (
    <Banner
      tone="info"
      icon={Users}
      action={
        canManage && (
          <Button
            size="sm"
            busy={controls.isBusy('take-over')}
            onClick={() => controls.act('take-over', () => takeOverAutomation(snapshot))}
          >
            Take over
          </Button>
        )
      }
    >
      {sharedOnly}
      {canManage &&
        ' Read the instructions and settings below before you take it over: runs then use your own accounts.'}
      {canManage && skills.length > 0 && ' They will read the newest text of '}
      {canManage &&
        skills.map((skill, index) => (
          <Fragment key={skill.id}>
            {index > 0 && ', '}
            <SkillLink skill={skill} orgId={automation.orgId} />
          </Fragment>
        ))}
      {canManage && skills.length > 0 && '.'}
    </Banner>
  );
}

export function LatestResult({ runs, onOpenRun }: { runs: AutomationRun[]; onOpenRun: (runId: string) => void }) {
  // Runs that failed, are still going or wrote only whitespace are passed over, so the result may
  // belong to a later entry than the first. This test is also what makes `result.outputText!`
  // below hold.
  const result = runs.find(({ status, outputText }) => status === 'completed' && outputText?.trim());
  // Kept apart from `result`, since a run can leave drafts without having any text to show.
  const drafting = runs.filter(({ openDrafts }) => openDrafts > 0);
  if (!result && drafting.length === 0) return null;
  // The count covers all the listed runs, but the button opens the first one that has drafts: with
  // 2, 0 and 3 open drafts it says 5 and leads to the run with 2.
  const waiting = drafting.reduce((sum, { openDrafts }) => sum + openDrafts, 0);
  // `finishedAt` can be missing, in which case the button shows when the run was created.
  const actions = (
    <>
      {drafting[0] && (
        <Button size="sm" variant="ghost" className="text-warning-text" onClick={() => onOpenRun(drafting[0]!.id)}>
          {counted(waiting, 'draft')} to review
        </Button>
      )}
      {result && (
        <Button size="sm" variant="ghost" onClick={() => onOpenRun(result.id)}>
          {formatDateTime(result.finishedAt ?? result.createdAt)} · View run
        </Button>
      )}
    </>
  );
  // Without a result the section is only its heading, "Drafts", with the button that leads to
  // them.
  return (
    <section>
      <SectionHeader title={result ? 'Latest result' : 'Drafts'} actions={actions} />
      {result && (
        <Panel className="flex flex-col gap-3 p-4">
          <RunOutput text={result.outputText!.trim()} />
          {result.absence && <RunAbsence>{result.absence}</RunAbsence>}
        </Panel>
      )}
    </section>
  );
}
