import type { ApprovalMode } from '../../../common/approval-modes';
import { questionToArdix } from '../../../common/ask';
import type { ChatAttachment } from '../../../common/chat';
import { SPACE_CHANNEL_ID } from '../../../common/message-kinds';
import type { ControlMode, DriveRequest, RoomVisibility } from '../../../common/rooms';
import { exportRoomTranscript } from '../../api/room-files';
import {
  abortRoomRun,
  fetchRoom,
  integrateRoomAgent,
  setRoomVisibility,
  stopRoom,
  stopRoomAgent,
  updateRoomAgent,
  updateRoomCursorSession,
  updateRoomModel,
  updateRoomSettings,
} from '../../api/rooms';
import { answersPlace, NO_ANSWERS } from '../../chat/message/clarifying-questions-card';
import { writeAnswers } from '../../chat/timeline/answers';
import { isForAgent } from '../../chat/timeline/for-agent';
import { showToast } from '../../kit/toast';
import type { Question } from '../../kit/use-confirm';
import { trackRoomAction } from '../../lib/analytics';
import { failureText } from '../../lib/resource';
import { saveBlob } from '../../lib/save-blob';
import type { LiveRoom } from '../live/live-room';
import type { Returned } from '../live/outbox';
import type { Outgoing } from '../live/room-state';
import { drivesAgent } from '../live/room-state';
import { clearDraft, type Draft, draftKey, getDraft, prependDraft, writtenIn } from './drafts';
import { messagesFrom, type Written } from './handoff';
import {
  BROADCAST,
  besideDraft,
  noteFrom,
  noteOnTheWay,
  type Refusal,
  type ReturnNote,
  refusalAt,
  refusalFrom,
  refusalFromNote,
  refusalWhile,
} from './refusals';
import { reportSent } from './report-sent';
import { canPloveWithRole, ploveDeniedReason } from './room-roles';
import type { RoomStore } from './room-store';
import type { RoomChoices } from './room-view';
import { sendCommands } from './send-commands';
import { pinVisibleId } from './split-panes';
import { viewCommands } from './view-commands';

const isPlanOpen =
  (messageId: string): Refusal['holds'] =>
  ({ messages }) =>
    messages.some(({ id, planStatus }) => id === messageId && planStatus === 'pending');

interface Surroundings {
  room: LiveRoom;
  store: RoomStore;
  /** Asks the person before something can't be undone. */
  ask: (question: Question) => Promise<boolean>;
  /** Moves the tab. */
  push: (href: string) => void;
}

type BusyFlag = { [Field in keyof RoomChoices]: RoomChoices[Field] extends boolean ? Field : never }[keyof RoomChoices];
type ErrorField = 'actionError' | 'cursorSessionError';

export type RoomCommands = ReturnType<typeof createRoomCommands>;

/** What a person can do in a room, over its socket and over REST. A failure ends up in one of the room's error texts. */
export function createRoomCommands({ room, store, ask, push }: Surroundings) {
  const { getView, choose } = store;
  const { removeMember: _, ...overSocket } = room.actions;
  const places = refusalPlaces(room, store);
  const { keyOf, refuseBeside, refuseOn } = places;
  const { showPane, ...view } = viewCommands(store);

  async function attempt(work: () => Promise<void>, fallback: string, into: ErrorField = 'actionError') {
    choose({ [into]: '' });
    try {
      await work();
    } catch (error) {
      choose({ [into]: failureText(error, fallback) });
    }
  }
  /** For what is done to one agent: its composer tells of a failure, while `holds`. */
  async function attemptFor(agentId: string, work: () => Promise<void>, fallback: string, holds?: Refusal['holds']) {
    refusalAt(besideDraft(keyOf(agentId))).set(null);
    try {
      await work();
    } catch (error) {
      refuseBeside(agentId, error, { fallback, holds });
    }
  }
  async function busy(flag: BusyFlag, work: () => Promise<void>, fallback: string, into?: ErrorField) {
    choose({ [flag]: true });
    await attempt(work, fallback, into);
    choose({ [flag]: false });
  }

  async function changeSettings(
    flag: BusyFlag,
    settings: { controlMode?: ControlMode; approvalMode?: ApprovalMode },
    fallback: string,
  ) {
    const { canManage, controlMode, approvalMode } = getView();
    const isNew =
      (settings.controlMode ?? controlMode) !== controlMode || (settings.approvalMode ?? approvalMode) !== approvalMode;
    if (!canManage || !isNew) return;
    await busy(flag, async () => store.setRoomInfo(await updateRoomSettings(room.id, settings)), fallback);
  }

  async function handleModelChangeForAgent(agentId: string, modelId: string): Promise<void> {
    const { agents, selectedModelId } = getView();
    const current = agents.find(({ id }) => id === agentId)?.modelId ?? selectedModelId;
    if (!agentId || !modelId || modelId === current) return;
    choose({ savingModelAgentId: agentId });
    await attemptFor(
      agentId,
      async () => store.setRoomInfo(await updateRoomModel(room.id, modelId, agentId)),
      'Failed to change model',
    );
    // A change for another agent may have begun meanwhile.
    if (getView().savingModelAgentId === agentId) choose({ savingModelAgentId: null });
  }

  /** What is left of a text for those agents that didn't get it. */
  function restFor(missed: readonly Outgoing[], sent: Omit<Draft, 'notes'>): Omit<Draft, 'notes'> {
    let names = '';
    const meant = getView()
      .agents.filter(({ id }) => missed.some(({ agentId }) => agentId === id))
      .map(({ id, label }) => {
        const start = names.length;
        names += `@${label} `;
        return { id, label, start, isPicked: true };
      });
    // What the agents get holds the quotes.
    return { ...sent, text: names + missed[0]!.text, meant, quotes: [] };
  }

  /** Lies beside what is back. Without a reason its writer has left while it was on its way. */
  function noteOn({ messages, reason, isInDoubt }: Returned, written: object): ReturnNote {
    const sent = { ids: messages.map(({ id }) => id), written };
    if (!reason) return noteOnTheWay(getView(), sent);
    return { ...noteFrom(getView(), reason, agentIdsOf(messages)), ...(isInDoubt && { sent }) };
  }

  /** Sends what was written at `key`, and still stands there, as these messages. `onBack` gets those that never arrive. */
  function deliver(
    key: string,
    written: Record<string, unknown> & { attachments?: ChatAttachment[] },
    messages: readonly Outgoing[],
    onBack: (back: Returned) => void,
    isOver?: () => string | undefined,
  ): void {
    const ids = idsFor(messages, draftAt(key, { notes: [] as SentNote[] }).notes);
    const sent = messages.map((message, at) => ({ ...message, id: ids[at]! }));
    const release = holdSent(key, { ...written, notes: [noteOn({ messages: sent, isInDoubt: true }, written)] });
    room.actions.send({
      userId: getView().userId,
      messages: sent,
      attachments: written.attachments,
      isOver,
      onEnd(back) {
        release();
        if (back) onBack(back);
      },
    });
  }

  /**
   * Sends what the draft of `chat` has become: messages, or the sentence why it can't go anywhere. What never arrives
   * returns to the draft, all of it or the rest. In either case its composer says why, and false keeps the text there.
   */
  function sendFromDraft(
    chat: string,
    read: (view: RoomView, written: Written) => Outgoing[] | string,
    written: Written,
  ): boolean {
    const key = keyOf(chat);
    const refusal = refusalAt(key);
    const messages = read(getView(), written);
    if (typeof messages === 'string') {
      const { text } = getDraft(key);
      // The next words may mend it, and so may what others do. What stands in the way of the same words is said anew.
      const textIn = (view: RoomView) => {
        const now = getDraft(key);
        const reason = read(view, writtenIn(now));
        return typeof reason === 'string' && (now.text === text || reason === messages) ? reason : undefined;
      };
      refusal.set({ ...refusalWhile(getView(), messages, (view) => textIn(view) !== undefined), textIn });
      return false;
    }
    const { notes: _, ...sent } = getDraft(key);
    const onBack = (back: Returned) => {
      const isAll = back.messages.length === messages.length;
      const written = isAll ? sent : restFor(back.messages, sent);
      const note = noteOn(back, written);
      prependDraft(key, { ...written, notes: [note] });
      tellElsewhere(chat, note.sentence);
    };
    deliver(key, sent, messages, onBack);
    for (const { agentId = chat } of messages) {
      if (agentId === chat || !getView().splitActive) continue;
      // Whoever hands work on sees who has it, and writes on where they are.
      showPane(agentId, chat);
      choose({ enlargedId: null });
    }
    refusal.set(null);
    // Whoever writes on there has read it, and may ask for the same again.
    refusalAt(besideDraft(key)).set(null);
    return true;
  }

  return {
    ...overSocket,
    ...setters,
    setSettingsOpen: (settingsOpen: boolean) => choose({ settingsOpen, ...(!settingsOpen && { actionError: '' }) }),

    /** Sends what was written in an agent's chat. False keeps it in the composer, which says why. */
    sendFromAgentComposer(chat: string | null, written: Written): boolean {
      if (!sendFromDraft(chat ?? '', (view, written) => messagesFrom(view, chat, written), written)) return false;
      choose({ lastSent: { chat } });
      return true;
    },
    sendFromDraft,
    /** Says in this window why a text is back, wherever it was sent. Answers whether that is news here. */
    tellOfReturned(chat: string, note: ReturnNote): boolean {
      const refusal = refusalFromNote(getView(), note);
      if (refusal) refusalAt(keyOf(chat)).set(refusal);
      return refusal !== null;
    },
    /** Turns to the shown space, for which the split view has no place. */
    openSpaces: () =>
      choose({
        chatFilterAgentId: null,
        addingAgentOpen: false,
        turnedTo: { agentId: null },
        ...(getView().splitActive && { viewMode: 'tabs' }),
      }),
    /** Turns to an agent's chat. */
    openAgent,
    /** Call it with each key and click in the room. */
    markInUse: () => choose({ isInUse: true }),
    setViewMode(viewMode: RoomChoices['viewMode']): void {
      const { selectedAgentId, visibleIds, splitActive } = getView();
      // Whoever was looked at stays on view, also when their pane was closed before.
      const isHidden = viewMode === 'split' && selectedAgentId !== null && !visibleIds.includes(selectedAgentId);
      if (splitActive && viewMode === 'tabs') choose({ chatFilterAgentId: selectedAgentId });
      choose({ viewMode, laidOut: {}, ...(isHidden && { visibleIds: pinVisibleId(visibleIds, selectedAgentId) }) });
    },
    openAddAgent(): void {
      choose({ addingAgentOpen: true });
      // A tile has no place for the form, so its room comes to the front.
      getView().onExpand?.();
    },
    openAgentsNavigator: (agentsSection: RoomChoices['agentsSection'] = 'agents') =>
      choose({ agentsSection, agentsOpen: true }),

    handleShowSplitAgent,
    /** Turns to an agent that the person has just added: beside the others, unless they look at one at a time. */
    openNewAgent(agentId: string): void {
      choose({ laidOut: {} });
      handleShowSplitAgent(agentId);
    },
    handleHideSplitAgent,
    handleFocusSplitAgent: lookAt,
    handleBroadcastEnabledChange(broadcastEnabled: boolean): void {
      writeBroadcastEnabled(broadcastEnabled);
      choose({ broadcastEnabled });
    },

    /**
     * Sends to every agent on view that the person may message. The broadcast box names those that don't take it, and has
     * the text again when none did, or nobody knows.
     */
    handleBroadcast(text: string): void {
      const view = getView();
      const key = keyOf(BROADCAST);
      const refusal = refusalAt(key);
      const beside = refusalAt(besideDraft(key));
      refusal.set(null);
      beside.set(null);
      const { visibleIds, myRole, controlMode } = view;
      const messages = visibleIds
        .filter((agentId) =>
          canPloveWithRole({ role: myRole, controlMode, isDrivingAgent: drivesAgent(view, agentId) }),
        )
        .map((agentId) => ({ agentId, text, extras: {} }));
      if (messages.length === 0) {
        const reason = ploveDeniedReason({ role: myRole, controlMode, isDrivingAgent: false });
        refusal.set({ text: reason ?? 'No agent is shown.', holds: () => true });
        return;
      }
      const onBack = (back: Returned) => {
        const note = noteOn(back, { text });
        const sentence = back.isInDoubt ? note.sentence : whoMissed(getView(), back.messages, note.sentence);
        if (back.isInDoubt || back.messages.length === messages.length) {
          prependDraft(key, { text, notes: [{ ...note, sentence }] });
          return;
        }
        beside.set({ ...refusalFrom(getView(), back.reason, agentIdsOf(back.messages)), text: sentence });
        tellElsewhere(BROADCAST, sentence);
      };
      deliver(key, { text }, messages, onBack);
      clearDraft(key);
    },
    /**
     * Answers an agent's questions, given as question and answer, in a message of their own. `onMissed` is called when that
     * didn't arrive, and gets a note when nobody knows.
     */
    handleAnswerQuestions(
      messageId: string,
      answers: Record<string, string>,
      onMissed?: (note?: ReturnNote) => void,
    ): void {
      const { messages } = getView();
      const message = messages.find(({ id }) => id === messageId);
      const refuse = refuseOn(messageId, message?.agentId, () => true);
      const text = writeAnswers(answers);
      if (!message || !text) {
        const latest = messages.findLast(({ agentId, questions }) => agentId === message?.agentId && questions?.length);
        // An older card isn't what the agent waits for.
        if (message?.agentId && message === latest) {
          refusalAt(messageId).set(null);
          overSocket.skipQuestions(message.agentId, (reason) => {
            refuse(reason);
            onMissed?.();
          });
        }
        return;
      }
      reportSent(room.id, { text, agentId: message.agentId });
      // Work that was handed over in a space goes on there, so that its result comes back to the same place.
      const task = messages.findLast(
        ({ role, agentId, ts, content }) =>
          role === 'user' && agentId === message.agentId && ts <= message.ts && !questionToArdix(content),
      );
      const { origin, spaceId, threadId } = task?.space ?? {};
      refusalAt(messageId).set(null);
      const key = `${getView().userId ?? ''}:${answersPlace(room.id, messageId)}`;
      const { notes: _, ...written } = draftAt(key, NO_ANSWERS);
      const onBack = (back: Returned) => {
        if (!back.isInDoubt) refuse(back.reason!);
        onMissed?.(back.isInDoubt ? noteOn(back, written) : undefined);
      };
      const extras = origin === 'space' ? { space: { origin, spaceId, threadId } } : {};
      const lastAsked = () =>
        room.getState().messages.findLast((each) => each.agentId === message.agentId && isForAgent(each));
      const before = lastAsked()?.id;
      // It would do the one thing, and then the other.
      const isOver = () => {
        const last = lastAsked();
        return last?.id === before ? undefined : `${last?.senderName} has written to the agent meanwhile.`;
      };
      deliver(key, written, [{ text, agentId: message.agentId, extras }], onBack, isOver);
      choose({ lastSent: { chat: message.agentId ?? null } });
    },
    handleDecideApproval(requestId: string, approved: boolean, alwaysAllow?: boolean): void {
      const others = () => getView().decidingApprovalIds.filter((id) => id !== requestId);
      choose({ decidingApprovalIds: [...others(), requestId] });
      const isOpen: Refusal['holds'] = ({ pendingApprovals }) => pendingApprovals.some(({ id }) => id === requestId);
      const agentId = getView().pendingApprovals.find(({ id }) => id === requestId)?.agentId;
      const refuse = refuseOn(requestId, agentId, isOpen);
      overSocket.decideApproval(requestId, approved, alwaysAllow === true, (reason) => {
        choose({ decidingApprovalIds: others() });
        if (reason) refuse(reason);
      });
    },
    handleGrantDrive(request: DriveRequest): void {
      const agentId = request.agentId ?? getView().selectedAgentId ?? undefined;
      overSocket.grantDrive(request, agentId, (reason) => refuseBeside(agentId ?? null, reason));
    },
    requestDrive: (agentId?: string) =>
      overSocket.requestDrive(agentId, (reason) => refuseBeside(agentId ?? null, reason)),
    approvePlan: (messageId: string, agentId: string) =>
      overSocket.approvePlan({ messageId, agentId }, refuseOn(messageId, agentId, isPlanOpen(messageId))),
    dismissPlan(messageId: string): void {
      const agentId = getView().messages.find(({ id }) => id === messageId)?.agentId;
      overSocket.dismissPlan(messageId, refuseOn(messageId, agentId, isPlanOpen(messageId)));
    },
    ackReview: (pingId: string) =>
      overSocket.ackReview(
        pingId,
        refuseOn(pingId, undefined, () => true),
      ),
    dismissReview: (pingId: string) =>
      overSocket.dismissReview(
        pingId,
        refuseOn(pingId, undefined, () => true),
      ),

    handleModelChangeForAgent,
    async handleModelChange(modelId: string): Promise<void> {
      const { selectedAgentId } = getView();
      if (selectedAgentId) await handleModelChangeForAgent(selectedAgentId, modelId);
    },
    async handleCursorSessionChange(sessionId: string | null): Promise<void> {
      const { selectedAgent, selectedAgentId, roomInfo } = getView();
      if (sessionId === (selectedAgent?.sessionId ?? roomInfo?.cursorSessionId ?? null)) return;
      await busy(
        'savingCursorSession',
        async () => store.setRoomInfo(await updateRoomCursorSession(room.id, sessionId, selectedAgentId ?? undefined)),
        'Failed to switch Cursor chat',
        'cursorSessionError',
      );
    },
    handleControlModeChange: (controlMode: ControlMode) =>
      changeSettings('savingControlMode', { controlMode }, 'Failed to update control mode'),
    handleApprovalModeChange: (approvalMode: ApprovalMode) =>
      changeSettings('savingApprovalMode', { approvalMode }, 'Failed to update approval mode'),

    /** The caller shows the failure. */
    handleVisibilityChange: async (visibility: RoomVisibility) =>
      store.setRoomInfo(await setRoomVisibility(room.id, visibility)),
    /** For what nobody pushes: approval mode, visibility and Slack. After a failure the record stays as it is. */
    async reloadRoomInfo(): Promise<void> {
      const before = getView().roomInfo;
      const info = await fetchRoom(room.id).catch(() => null);
      // A change that was answered meanwhile is newer.
      if (info && getView().roomInfo === before && JSON.stringify(info) !== JSON.stringify(before))
        store.setRoomInfo(info);
    },
    dropRosterMember: (id: string) =>
      choose({ rosterMembers: getView().rosterMembers.filter(({ userId }) => userId !== id) }),

    async handleTogglePlanMode(): Promise<void> {
      const { canManage, selectedAgentId, selectedAgent } = getView();
      if (!canManage || !selectedAgentId) return;
      await busy(
        'togglingPlanMode',
        async () => void (await updateRoomAgent(room.id, selectedAgentId, { planMode: !selectedAgent?.planMode })),
        'Failed to toggle plan mode',
      );
    },
    /** The caller shows the failure. */
    handleRenameAgent: async (agentId: string, label: string) =>
      void (await updateRoomAgent(room.id, agentId, { label })),
    async handleStopAgent(agentId: string): Promise<void> {
      if (!(await ask({ title: 'Stop this agent?', action: 'Stop agent', danger: true }))) return;
      const work = async () => {
        await stopRoomAgent(room.id, agentId);
        if (getView().splitActive) view.handleHideSplitAgent(agentId);
      };
      const isThere: Refusal['holds'] = ({ agents }) =>
        agents.some(({ id, status }) => id === agentId && status !== 'stopped');
      await attemptFor(agentId, work, 'Failed to stop agent', isThere);
    },
    async handleAbortRun(agentId = getView().selectedAgentId ?? ''): Promise<void> {
      choose({ aborting: true });
      const work = () => abortRoomRun(room.id, agentId || undefined);
      await attemptFor(agentId, work, 'Failed to abort run', (view) => view.statusByAgent[agentId] === 'running');
      choose({ aborting: false });
    },

    async handleIntegrateAgent(agentId: string): Promise<void> {
      choose({ integratingAgentId: agentId });
      const work = async () => {
        const result = await integrateRoomAgent(room.id, agentId);
        const { status, queuedBehind, integratorAgentId, integrationBranch, prUrl, job } = result;
        const isReady = status === 'pr_ready';
        store.patchRoomInfo((info) => ({
          integrationBranch,
          integrationPrUrl: (!isReady && prUrl) || info.integrationPrUrl,
          prUrl: prUrl || info.prUrl,
          integrationAgentId: isReady ? info.integrationAgentId : integratorAgentId,
          integrationJob: job ?? info.integrationJob,
        }));
        if (status === 'queued' && queuedBehind) {
          const text = `Queued behind ${queuedBehind.label}’s integration`;
          const isQueued: Refusal['holds'] = ({ roomInfo }) =>
            roomInfo?.integrationJob?.queue.some(({ sourceAgentId }) => sourceAgentId === agentId) ?? false;
          refusalAt(besideDraft(keyOf(integratorAgentId || agentId))).set(refusalWhile(getView(), text, isQueued));
        }
        if (isReady || !integratorAgentId) return;
        choose({ viewMode: 'tabs', visibleIds: pinVisibleId(getView().visibleIds, integratorAgentId) });
        view.openAgent(integratorAgentId);
      };
      await attemptFor(agentId, work, 'Failed to integrate agent');
      choose({ integratingAgentId: null });
    },

    async handleStopSession(): Promise<void> {
      const yes = await ask({
        title: 'Stop this session?',
        text: 'Everyone will be disconnected and the room will close.',
        action: 'Stop session',
        danger: true,
      });
      if (!yes) return;
      // It stays busy: the person leaves the room.
      choose({ stopping: true, actionError: '' });
      try {
        await stopRoom(room.id);
        const { onRemove } = getView();
        if (onRemove) onRemove();
        else push(`/dashboard?notice=${encodeURIComponent('Session stopped')}`);
      } catch (error) {
        choose({ stopping: false, actionError: failureText(error, 'Failed to stop session') });
      }
    },
    async handleLeaveSession(): Promise<void> {
      if (await ask({ title: 'Leave this session?', action: 'Leave', danger: true })) room.actions.leaveRoom();
    },
    handleExport: () =>
      busy(
        'exporting',
        async () => {
          const { summary } = await exportRoomTranscript(room.id);
          trackRoomAction('export_transcript', { room_id: room.id });
          const name = (getView().roomInfo?.name || 'session').replace(/[^\w.-]+/g, '-');
          saveBlob(new Blob([summary], { type: 'text/markdown;charset=utf-8' }), `${name}-transcript.md`);
        },
        'Failed to export transcript',
      ),
  };
}
