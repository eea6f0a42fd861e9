/*
 * Joins an agent and the room's live state into the props of the input box. Two kinds of limits
 * are worked out on the way: `locked` for what bars the person from this agent, and `stopped` for
 * an agent that takes no more work. Together they decide whether one can write, what the
 * placeholder says and whether typing is announced. Stopping a run and changing the model are
 * separate actions tied to the agent's id, and sending is left to the caller.
 */
import { type ReactNode, type Ref, useMemo } from 'react';
import type { RoomAgent } from '../../../common/rooms';
import type { ModelOption } from '../../../common/worker';
import { useAction } from '../../lib/use-action';
import { resolveAgentBackendProvider } from '../../widgets/logos/model-provider-logo';
import { PloveInput, type PloveInputHandle } from '../composer/plove-input';
import { slashCommandsFor } from '../composer/slash-commands';
import { formatTypingIndicator, formatTypingIndicatorAll } from '../composer/typing-indicator';
import { mentionableAgents, type Written } from '../context/handoff';
import { ARDIX_OPTION, agentMentionOption, type MentionOption } from '../context/mentions';
import { seedModels } from '../context/model-lists';
import { ComposerRefusals, ErrorNote } from '../context/refusal-note';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { ARCHIVED, liveAgents, type RoomView } from '../context/room-view';
import { resolveAgentRunStatus } from '../live/agent-status';
import { useLockReason } from './use-lock-reason';

/** Ardix, and the agents that a chat can hand its reply to, as the @ menu shows them. */
function useMentionOptions(currentId: string | null): MentionOption[] {
  const room = useRoomContext();
  // Memoized on the whole room, because `agentMentionOption` is given all of it and not just the
  // agents.
  return useMemo(
    () => [ARDIX_OPTION, ...mentionableAgents(room.agents, currentId).map((agent) => agentMentionOption(agent, room))],
    [room, currentId],
  );
}

/** What the agent's tool can use, and in any case what it uses now. */
function offeredModels(agent: RoomAgent | null, reported: ModelOption[] | undefined): ModelOption[] {
  if (!agent) return [];
  // The seed list fills in only while nothing was reported. A reported empty list counts as an
  // answer and stays empty.
  const models = reported ?? seedModels(agent.backend);
  const { modelId } = agent;
  // The model in use is put in front if the list lacks it, so the picker can show it. With
  // `modelId` "auto" and a list of only "x", the result is "Auto", then "x".
  if (!modelId || models.some(({ id }) => id === modelId)) return models;
  return [{ id: modelId, displayName: modelId === 'auto' ? 'Auto' : modelId }, ...models];
}

/** A tile that offers a single agent's chat speaks for the whole room. */
function whoTypes({ variant, agents, typingByAgent }: RoomView, agent: RoomAgent | null): string {
  // Counts twice on purpose: three agents of which one is live speak for the room, since typing to
  // the other two would show nowhere. A room with a single agent takes the ordinary way below.
  if (variant === 'tile' && agents.length > 1 && liveAgents(agents).length === 1) {
    return formatTypingIndicatorAll(typingByAgent, agents);
  }
  // Without an agent, or with nobody typing to it, this falls back to an empty list of names.
  const names = (agent && typingByAgent[agent.id]?.map(({ name }) => name)) ?? [];
  return formatTypingIndicator(names, agent?.label || 'Agent');
}

interface Props {
  ref?: Ref<PloveInputHandle>;
  /** Whose chat it is; null in a room without agents. */
  agent: RoomAgent | null;
  /**
   * The result is handed back to the input unchanged.
   */
  onSend: (written: Written) => boolean;
  placeholder: string;
  /**
   * This and the next two aren't read here; they reach the input through `look`.
   */
  compact?: boolean;
  tall?: boolean;
  banner?: ReactNode;
}

/** The box in which people write to an agent, with what they may do there. */
export function AgentComposer({ ref, agent, onSend, placeholder, ...look }: Props) {
  const room = useRoomContext();
  const agentId = agent?.id;
  // Kept apart from `modelChange`, so a pending stop doesn't disable the model picker.
  const stop = useAction(agentId);
  const modelChange = useAction(agentId);
  const locked = useLockReason(agentId);
  // Also gates the stop button: `stopping` needs both a running agent and a pending stop, so it
  // ends with the run even if the request is still open.
  const isBusy = useRoomValue(({ statusByAgent }) => resolveAgentRunStatus(agent, statusByAgent)) === 'running';
  const models = useRoomValue(({ modelsByAgent }) => (agentId ? modelsByAgent[agentId] : undefined));
  const typingIndicator = useRoomValue((view) => whoTypes(view, agent));
  const mentionOptions = useMentionOptions(agentId ?? null);
  const slashCommands = useMemo(() => slashCommandsFor(agent?.backend, agent?.cliCommands), [agent]);

  // What went wrong with its last run; a tile says so in its head.
  const failure = useRoomValue(({ variant, statusByAgent, errorByAgent }) =>
    agentId && variant !== 'tile' && statusByAgent[agentId] === 'error' ? errorByAgent[agentId] : undefined,
  );

  // Either `false` or the sentence to show, so it serves both as a condition and as text.
  const stopped = agent?.status === 'stopped' && `${agent.label} was stopped. Add a new agent to go on.`;
  // The lock's reason wins over the stopped notice. `||` turns `false` into `null`, because the
  // checks below take `null`, and nothing else, to mean that one can write.
  const closed = locked ?? (stopped || null);

  // The first of these stands in as the chosen model when the agent has no `modelId`.
  const known = useMemo(() => offeredModels(agent, models), [agent, models]);
  // `closed` blocks writing and gives the reason, while `isClosed` depends on a stopped agent, an
  // archived room or a viewer. A person who is merely locked out therefore gets the reason but not
  // `isClosed`. The stop button is withheld from them too, even while the agent runs. The model
  // picker follows `canWork` instead of the lock, and its reason names the stopped agent first,
  // then the archive, then the viewer's role.
  return (
    <PloveInput
      ref={ref}
      {...look}
      onSend={(text, attachmentIds, docIds, meant) => onSend({ text, attachmentIds, docIds, meant })}
      roomId={room.roomId}
      orgId={room.roomInfo?.orgId}
      agentId={agentId}
      connected={room.connected}
      refusal={room.refusal}
      canPlove={agent !== null && closed === null}
      ploveLockReason={closed ?? undefined}
      isClosed={Boolean(stopped) || room.isArchived || room.myRole === 'viewer'}
      placeholder={closed ?? placeholder}
      planMode={agent?.planMode}
      agentBusy={isBusy}
      stopping={isBusy && stop.pending}
      onStop={isBusy && locked === null ? () => stop.run(() => room.handleAbortRun(agentId)) : undefined}
      hideModelPicker={!agent}
      models={known}
      toolProvider={agent ? resolveAgentBackendProvider(agent.backend) : undefined}
      modelId={agent?.modelId || known[0]?.id}
      onModelChange={(modelId) => agentId && modelChange.run(() => room.handleModelChangeForAgent(agentId, modelId))}
      modelDisabled={!room.isRoleKnown || !room.canWork || Boolean(stopped) || modelChange.pending}
      modelLockReason={
        stopped ? stopped : room.canWork ? undefined : locked === ARCHIVED ? locked : "Viewers can't change the model"
      }
      slashCommands={slashCommands}
      mentionOptions={mentionOptions}
      enableSkills
      onTyping={closed === null ? room.notifyTyping : undefined}
      onTypingStop={closed === null ? room.notifyTypingStop : undefined}
      typingIndicator={typingIndicator}
      refusals={
        <>
          {failure && <ErrorNote text={failure} />}
          <ComposerRefusals chat={agentId ?? ''} />
        </>
      }
    />
  );
}
