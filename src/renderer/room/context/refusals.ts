/** Why something wasn't done that a person asked for. It stands where they asked for it, and is nobody's failure. */
import { type FailureCode, isFailure } from '../../../common/failure-codes';
import { createKeptState } from '../../lib/kept-state';
import { failureText } from '../../lib/resource';
import type { SentText } from '../../state/sent-texts';
import { resolveAgentRunStatus } from '../live/agent-status';
import { MAY_HAVE_ARRIVED } from '../live/outbox';
import { refusedFor } from '../live/room-actions';
import { lockReason, type RoomView } from './room-view';

export interface Refusal {
  text: string;
  /** Whether that is still so, as far as the room can tell. */
  holds: (view: RoomView) => boolean;
  /** What is in the way by now, where that changes: of two agents that worked, one still does. */
  textIn?: (view: RoomView) => string | undefined;
  /** It is so until this machine is back. */
  awaits?: string;
}

/** Why a text has come back. It lies beside that text, so each of its writer's windows tells of it. */
export interface ReturnNote {
  id: string;
  /** "" once it was read, or isn't so any more. */
  sentence: string;
  code?: FailureCode;
  /** The machine or agent that is in the way, which may be another than those who were asked. */
  about?: string;
  agentIds: readonly string[];
  /** The room can tell when it is no longer so. */
  passes: boolean;
  /** For a text of which nobody knew whether it was taken. */
  sent?: SentText;
  /** It stands elsewhere than where it was written, unseen perhaps by whoever types on. */
  isMoved?: true;
}

/** Lies beside a text on its way, for when its writer leaves before anybody knows whether it was taken. */
export const noteOnTheWay = ({ takesMessageIds }: Pick<RoomView, 'takesMessageIds'>, sent: SentText): ReturnNote => ({
  id: crypto.randomUUID(),
  // A server that takes ids is asked.
  sentence: `You left while this was on its way.${takesMessageIds ? '' : ` ${MAY_HAVE_ARRIVED}`}`,
  agentIds: [],
  passes: false,
  sent,
});

const always = () => true;

/** By its owner: the draft that didn't go out, or the card whose button was pressed. */
export const refusalAt = createKeptState<Refusal | null>(null);

/** What a person did beside the text of that chat, which may have a refusal of its own. */
export const besideDraft = (draftKey: string): string => `${draftKey} beside`;

/** Has the draft of a text to all agents on view. */
export const BROADCAST = 'broadcast';

/** A reason that the room can't check now stays until the person closes it, or tries again. */
export const refusalWhile = (view: RoomView, text: string, holds: Refusal['holds']): Refusal => ({
  text,
  holds: holds(view) ? holds : always,
});

/** Out of the server's answer to something that was asked of these agents. */
export function refusalFrom(
  view: RoomView,
  failure: unknown,
  agentIds: readonly string[] = [],
  { fallback, holds = always }: { fallback?: string; holds?: Refusal['holds'] } = {},
): Refusal {
  const text = failureText(failure, fallback);
  const { about } = Object(failure) as Pick<ReturnNote, 'about'>;
  // An earlier server doesn’t say which machine it means, so the reason stays until it was read.
  if (isFailure(failure, 'machine_offline')) return { text, holds: always, awaits: about };
  if (agentIds.length === 0) return refusalWhile(view, text, holds);
  const isBusy: Refusal['holds'] = ({ agents, statusByAgent }) =>
    (about ? [about] : agentIds).every((id) => {
      const agent = agents.find((agent) => agent.id === id);
      return resolveAgentRunStatus(agent, statusByAgent) === 'running';
    });
  if (isFailure(failure, 'agent_busy')) return refusalWhile(view, text, isBusy);
  const isLocked: Refusal['holds'] = (now) => agentIds.every((id) => lockReason(now, id) !== null);
  return refusalWhile(view, text, isLocked(view) ? isLocked : holds);
}

export function noteFrom(view: RoomView, failure: Error, agentIds: readonly string[]): ReturnNote {
  const { text, holds } = refusalFrom(view, failure, agentIds);
  const { code, about } = failure as Pick<ReturnNote, 'code' | 'about'>;
  return { id: crypto.randomUUID(), sentence: text, code, about, agentIds, passes: holds !== always };
}

/** Once it was read, or isn't so any more, what these notes say: all of it, or that one sentence. */
export const withRead = (notes: ReturnNote[], said?: string): ReturnNote[] =>
  notes.map((note) => (said === undefined || note.sentence === said ? { ...note, sentence: '' } : note));

export const refusalIn = ({ sentence, code, about, agentIds, passes }: ReturnNote): Refusal => ({
  text: sentence,
  holds: (view) => !passes || refusalFrom(view, refusedFor(sentence, code, about), agentIds).holds !== always,
  awaits: code === 'machine_offline' ? about : undefined,
});
