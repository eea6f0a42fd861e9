/** Why something wasn't done that a person asked for. It stands where they asked for it, and is nobody's failure. */
import { type FailureCode, isFailure } from '../../../common/failure-codes';
import { createKeptState } from '../../lib/kept-state';
import { failureText } from '../../lib/resource';
import { resolveAgentRunStatus } from '../live/agent-status';
import { refusedFor } from '../live/room-actions';
import { LEFT_ON_THE_WAY } from './deliveries';
import { lockReason, type RoomView } from './room-view';

export interface Refusal {
  text: string;
  /** Whether that is still so, as far as the room can tell. */
  holds: (view: RoomView) => boolean;
  /** It is so until the machines of these agents are back. */
  awaits?: readonly string[];
  /** The note beside the text that it is about. */
  noteId?: string;
}

/** A refusal as it lies beside the text that has come back, for the person's other windows. */
export interface ReturnNote {
  id: string;
  sentence: string;
  code?: FailureCode;
  agentIds: readonly string[];
  /** The room can tell when it is no longer so. */
  passes: boolean;
  /** For a text of which nobody knew whether it was taken: the newest message that stood in the room before. */
  after?: number;
}

/** Lies beside a text on its way, for when its writer leaves before anybody knows whether it was taken. */
export const noteOnTheWay = (after?: number): ReturnNote => ({
  id: crypto.randomUUID(),
  sentence: LEFT_ON_THE_WAY,
  agentIds: [],
  passes: false,
  after,
});

const always = () => true;

/** By its owner: the draft that didn't go out, or the card whose button was pressed. */
export const refusalAt = createKeptState<Refusal | null>(null);

/** What a person did beside the text of that chat, which may have a refusal of its own. */
export const besideDraft = (draftKey: string): string => `${draftKey} beside`;

/** One text to all agents on view. */
export const broadcastOf = (roomId: string): string => `broadcast ${roomId}`;

/** A reason that the room can't check now stays until the person closes it, or tries again. */
export const refusalWhile = (view: RoomView, text: string, holds: Refusal['holds']): Refusal => ({
  text,
  holds: holds(view) ? holds : always,
});

/**
 * Whom the server's sentence is about: it begins with the name of an agent or of a machine. That may be somebody else than
 * who was asked, such as the agent that brings the others' work together.
 */
function concerned({ agents }: RoomView, sentence: string, asked: readonly string[]): readonly string[] {
  const isNamed = (name?: string) => Boolean(name) && sentence.startsWith(`${name} is `);
  const named = agents.filter(({ label, machineName }) => isNamed(label) || isNamed(machineName)).map(({ id }) => id);
  const both = named.filter((id) => asked.includes(id));
  return both.length > 0 ? both : named.length > 0 ? named : asked;
}

/** Out of the server's answer to something that was asked of these agents. */
export function refusalFrom(
  view: RoomView,
  failure: unknown,
  agentIds: readonly string[] = [],
  { fallback, holds = always }: { fallback?: string; holds?: Refusal['holds'] } = {},
): Refusal {
  const text = failureText(failure, fallback);
  if (agentIds.length === 0) return refusalWhile(view, text, holds);
  const about = concerned(view, text, agentIds);
  if (isFailure(failure, 'machine_offline')) return { text, holds: always, awaits: about };
  const isBusy: Refusal['holds'] = ({ agents, statusByAgent }) =>
    about.every((id) => {
      const agent = agents.find((agent) => agent.id === id);
      return resolveAgentRunStatus(agent, statusByAgent) === 'running';
    });
  if (isFailure(failure, 'agent_busy')) return refusalWhile(view, text, isBusy);
  const isLocked: Refusal['holds'] = (now) => agentIds.every((id) => lockReason(now, id) !== null);
  return refusalWhile(view, text, isLocked(view) ? isLocked : holds);
}

/** The notes that this window has told of. */
const told = new Set<string>();

/** Why a text comes back, for the window that has sent it and for the others. */
export function refusalOfText(view: RoomView, failure: Error, agentIds: readonly string[]): [Refusal, ReturnNote] {
  const id = crypto.randomUUID();
  told.add(id);
  const refusal = { ...refusalFrom(view, failure, agentIds), noteId: id };
  const { code } = failure as { code?: FailureCode };
  return [refusal, { id, sentence: refusal.text, code, agentIds, passes: refusal.holds !== always }];
}

/** The same in a window that finds the note; null when it has told of it already, or that is no longer so. */
export function refusalFromNote(view: RoomView, { id, sentence, code, agentIds, passes }: ReturnNote): Refusal | null {
  if (told.has(id)) return null;
  told.add(id);
  const refusal = refusalFrom(view, refusedFor(sentence, code), agentIds);
  return passes && refusal.holds === always ? null : { ...refusal, noteId: id };
}
