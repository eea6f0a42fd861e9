/** The issues that an agent filed, read out of its tool's output. */

import { type IssueStatus, isIssueStatus } from '../../../../common/issues';
import { isObject } from '../../../../common/json-record';
import type { AgentBackendKind } from '../../../../common/worker';
import { parseCloudBackend } from '../../../widgets/machines/agent-backends';
import { perMessage } from '../../timeline/per-message';
import type { ToolsEntry } from '../../timeline/timeline';

export interface SpawnedIssue {
  /**
   * The one field that the output must supply: without it `toIssue` drops the record.
   */
  id: string;
  title: string;
  /**
   * Undefined also when the tool reported a status that isn't known here.
   */
  status?: IssueStatus;
  backend: AgentBackendKind;
  modelId?: string;
  identifier?: string;
}

export interface SpawnedBatch {
  issues: SpawnedIssue[];
  /** How many tickets had been imported before. */
  skipped: number;
  errors: string[];
}

/**
 * Without the `g` flag `test` keeps no position between calls, so one shared pattern will do.
 */
const ISSUE_TOOL = /plove_(?:spawn_issue|import_linear_issues)/i;
/**
 * Parsing a string, entering a list and opening a wrapper each cost one level. A serialized {
 * content: [{ text: "…" }] } uses all five: object 1, list 2, entry 3, text 4, parsed issue 5.
 */
const MAX_DEPTH = 5;
/** Where the agent tools put a result. */
const WRAPPER_KEYS = ['content', 'text', 'result', 'output', 'structuredContent'];

/**
 * Blank text becomes undefined like a non-string, so the `??` fallbacks apply: "  " gives
 * undefined, " i1 " gives "i1".
 */
const textOf = (value: unknown) => (typeof value === 'string' && value.trim()) || undefined;
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/**
 * A single filed issue has its id under `issueId`, the entries of an import's `created` list under
 * `id`.
 */
function toIssue(raw: unknown, idKey: 'id' | 'issueId'): SpawnedIssue | null {
  if (!isObject(raw)) return null;
  const id = textOf(raw[idKey]);
  if (!id) return null;
  return {
    // Half a surrogate pair can't be encoded into a link.
    id: id.replace(/\p{Surrogate}/gu, '\uFFFD'),
    title: textOf(raw.title) ?? 'Untitled issue',
    status: isIssueStatus(raw.status) ? raw.status : undefined,
    backend: parseCloudBackend(raw.backend) ?? 'cursor',
    modelId: textOf(raw.modelId),
    identifier: textOf(raw.identifier),
  };
}

/**
 * Cutting from the first brace to the last drops prose around the object. Text without braces
 * becomes an empty slice, which fails to parse and gives null.
 */
function jsonWithin(text: string): unknown {
  try {
    return JSON.parse(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
  } catch {
    return null;
  }
}

/**
 * Searches depth first, so an earlier value wins even if its batch lies deeper than that of a
 * later one.
 */
function firstBatch(values: unknown[], depth: number): SpawnedBatch | null {
  for (const value of values) {
    const batch = findBatch(value, depth);
    if (batch) return batch;
  }
  return null;
}

function findBatch(value: unknown, depth = 0): SpawnedBatch | null {
  if (depth > MAX_DEPTH) return null;
  if (typeof value === 'string') return findBatch(jsonWithin(value), depth + 1);
  if (Array.isArray(value)) return firstBatch(value, depth + 1);
  if (!isObject(value)) return null;
  // Checked before the wrappers, so an object that is itself an issue isn't searched further.
  const issue = toIssue(value, 'issueId');
  if (issue) return { issues: [issue], skipped: 0, errors: [] };
  // The list ends the search even when empty. Entries without an id vanish, as `flatMap` flattens
  // the empty array put in their place.
  if (Array.isArray(value.created)) {
    return {
      issues: value.created.flatMap((raw) => toIssue(raw, 'id') ?? []),
      skipped: listOf(value.skipped).length,
      errors: listOf(value.errors).map((error) => (typeof error === 'string' ? error : JSON.stringify(error))),
    };
  }
  // Absent keys yield undefined, which `findBatch` turns down; the order of the keys decides which
  // wrapper is tried first.
  const wrapped = WRAPPER_KEYS.map((key) => value[key]);
  return firstBatch(wrapped, depth + 1);
}

export const spawnedIssuesFromMessage = perMessage(({ role, status, integration, toolName, content }) => {
  if (role !== 'tool' || status === 'streaming') return null;
  // Some calls carry a general tool name such as "mcp" and name the real tool only in their
  // content, so that is tested as well.
  if (!ISSUE_TOOL.test(`${integration?.tool} ${toolName}`) && !ISSUE_TOOL.test(content)) return null;
  const batch = findBatch(content);
  // A batch with nothing in it becomes null and gets no card; errors or skipped tickets alone are
  // enough to keep it.
  return batch && batch.issues.length + batch.skipped + batch.errors.length > 0 ? batch : null;
});

/** The batches of a group of tool calls, each with the id of its call. */
export const spawnedBatches = (entries: ToolsEntry[]) =>
  entries.flatMap(({ type, message }) => {
    // Thoughts carry a message too, so the entry's type is checked before its message is read.
    const batch = type === 'tool' && spawnedIssuesFromMessage(message);
    return batch ? { id: message.id, batch } : [];
  });

/** In pixels, for a card that isn't drawn. */
export const spawnedCardHeight = ({ issues, skipped, errors }: SpawnedBatch): number =>
  46 + 60 * issues.length + (skipped + errors.length > 0 ? 32 : 0);
