import type { NothingLeft } from '../../common/api/endpoint';
import type { ParsedIssueInput } from '../../common/api/issues';
import { ISSUE_ATTACHMENTS_TOO_LARGE, MAX_ISSUE_ATTACHMENT_BYTES } from '../../common/issues';
import type { Person, ServerContext } from '../core/app';
import { badInput } from '../core/failure';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';
import { checkBase, type WorkBase } from '../github/check-base';
import { mayRunJobsOn, requireJobRights } from '../jobs/rights';
import { removeRoomFiles } from '../uploads/file-store';
import { workspaceOf } from '../workspaces/workspace-of';
import { queueIssue } from './actions';
import { addIssueEvent, type IssueRow, insertIssue, issueById } from './issue';
import { type IssueFileRow, insertFile, writeIssueFile } from './issue-file';
import { pickupSettings } from './settings';
import { usualAgent } from './usual-agent';

export type Choices = Pick<ParsedIssueInput, 'backend' | 'modelId' | 'machineId' | 'pickupDelayMs' | 'autoStart'>;
type IssueContent = Pick<IssueRow, 'org_id' | 'text_by' | 'title' | 'description' | 'priority'> & WorkBase;

/** Stores an issue whose base was checked. What the person didn't choose comes from the workspace's settings. */
export function fileIssue(
  ctx: ServerContext,
  person: Person,
  content: IssueContent & Partial<IssueRow>,
  { how = `By ${person.name}`, ...choices }: Choices & { how?: string },
): IssueRow {
  const { db } = ctx;
  // GitHub may have taken its time.
  const orgId = workspaceOf(db, person, content.org_id).id;
  const settings = pickupSettings(db, orgId);
  const backend = choices.backend ?? settings.backend;
  const wanted = choices.machineId === undefined ? settings.machineId : choices.machineId || null;
  // The default may be somebody's own computer.
  const givesWay = wanted && wanted === settings.machineId && !mayRunJobsOn(db, person.id, orgId, wanted);
  const machineId = givesWay ? null : wanted;
  requireJobRights(db, person.id, orgId, machineId);
  const id = content.id ?? newIssueId();
  return transaction(ctx, () => {
    insertIssue(db, {
      ...content,
      id,
      creator_id: person.id,
      backend,
      model_id: choices.modelId || (backend === settings.backend ? settings.modelId : 'auto'),
      machine_id: machineId,
      pickup_delay_ms: choices.pickupDelayMs ?? null,
    });
    addIssueEvent(db, id, 'created', how);
    if (choices.autoStart ?? settings.autoStart) queueIssue(ctx, person, issueById(db, id)!);
    return issueById(db, id)!;
  });
}

/** Without a prefix: pages name an issue by its first characters. */
const newIssueId = () => newId();

/** An issue from the composer; answers its id. */
export async function createIssue(ctx: ServerContext, person: Person, input: ParsedIssueInput): Promise<string> {
  const { orgId, title, description, priority, repoUrl, startingRef, attachments, ...rest } = input;
  const { backend, modelId, machineId, pickupDelayMs, autoStart, ...unstored } = rest;
  unstored satisfies NothingLeft;
  const choices: Choices = { backend, modelId, machineId, pickupDelayMs, autoStart };
  const workspace = workspaceOf(ctx.db, person, orgId);
  const size = attachments.reduce((sum, { data }) => sum + Buffer.byteLength(data, 'base64'), 0);
  if (size > MAX_ISSUE_ATTACHMENT_BYTES) throw badInput(ISSUE_ATTACHMENTS_TOO_LARGE);
  if (attachments.some(({ data }) => /[^A-Za-z0-9+/=]/.test(data)))
    throw badInput('A file didn’t arrive whole. Try again.');
  const base = await checkBase(ctx, workspace.id, repoUrl, startingRef);
  // The composer may be faster than its list of agents.
  const agent = backend || machineId ? {} : await usualAgent(ctx, person, workspace.id);

  const id = newIssueId();
  try {
    const files: IssueFileRow[] = [];
    for (const { data, ...about } of attachments) {
      files.push(await writeIssueFile(ctx, id, 'attachments', { ...about, bytes: Buffer.from(data, 'base64') }));
    }
    const content = { id, org_id: workspace.id, text_by: person.id, title, description, priority, ...base };
    transaction(ctx, () => {
      fileIssue(ctx, person, content, { ...choices, ...agent });
      for (const file of files) insertFile(ctx.db, file);
    });
  } catch (error) {
    removeRoomFiles(ctx, id);
    throw error;
  }
  return id;
}
