import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { AgentBackendKind, ModelOption } from '../../../common/worker';
import { ackRoomPing, fetchRoom, fetchRoomModels } from '../../api/rooms';
import { useSearchParams } from '../../api/tab-nav';
import { useConfirm } from '../../kit/use-confirm';
import { identifyGroup, trackRoomEntered } from '../../lib/analytics';
import { useTabActive } from '../../lib/on-view';
import { failureText } from '../../lib/resource';
import { roomHref } from '../../navigation/room-href';
import { useReadSearch, useRouter } from '../../navigation/router';
import { useAuth } from '../../state/auth';
import { useCanManageOrg } from '../../state/orgs-store';
import { settleDoubts, useIdsInDoubt } from '../../state/sent-texts';
import { ReasonContext } from '../../widgets/drafts/waiting-texts';
import type { OnKicked } from '../live/live-room';
import { useSocket } from '../live/use-socket';
import { askInTurn, getCachedModels, setCachedModels } from './model-lists';
import { drawReason } from './refusal-note';
import { createRoomCommands } from './room-commands';
import { RoomContext, useRoomContext, useRoomValue } from './room-context';
import { createRoomStore, type RoomStore } from './room-store';
import type { RoomFrame } from './room-view';
import { useRoomEvent } from './use-live-resource';
import { openRoomOnAgent } from './view-prefs';

interface Props extends Omit<RoomFrame, 'userId' | 'variant' | 'homeHref'> {
  variant?: RoomFrame['variant'];
  homeHref?: string;
  onKicked?: OnKicked;
  children: ReactNode;
}

/** Opens a room for its parts, which read it with `useRoomContext`. Another room starts all of them afresh. */
export const RoomProvider = (props: Props) => <OpenRoom key={props.roomId} {...props} />;

function OpenRoom({ variant = 'page', homeHref = '/dashboard?all=1', onKicked, children, ...props }: Props) {
  const { roomId, userName } = props;
  const room = useSocket(roomId, userName, { onKicked });
  const frame = { ...props, variant, homeHref, userId: useAuth().user?.id };
  const linkedAgentId = useSearchParams().get('agent');
  const [store] = useState(() => {
    // From the start, or the page would turn to that chat under the hands of whoever writes already.
    if (linkedAgentId && variant === 'page') openRoomOnAgent(roomId, linkedAgentId);
    return createRoomStore(room, frame);
  });
  useLayoutEffect(() => store.setFrame(frame));

  const { ask } = useConfirm();
  const { push } = useRouter();
  const open = useMemo(
    () => ({ store, commands: createRoomCommands({ room, store, ask, push }) }),
    [store, room, ask, push],
  );
  return (
    <RoomContext value={open}>
      <Upkeep store={store} />
      <ReasonContext value={drawReason}>{children}</ReasonContext>
    </RoomContext>
  );
}

/** What goes on in an open room whichever of its parts are on view. Draws nothing. */
function Upkeep({ store }: { store: RoomStore }) {
  const { splitActive, visibleIds, selectedAgentId, agents } = useRoomContext();
  useSettingsPushes(store);
  useRecordAfterReconnecting(store);
  useRecordInStep(store);
  useDoubts();
  useLinkedPing();
  useActivityTracking(store);
  const isActive = useTabActive();
  // Other windows and tabs may have shown something else in the room meanwhile.
  useEffect(() => {
    if (isActive) store.remember();
  }, [isActive, store]);
  return (
    <>
      {agents
        .filter(({ id }) => (splitActive ? visibleIds.includes(id) : id === selectedAgentId))
        .map(({ id, backend }) => (
          <AgentModels key={id} agentId={id} backend={backend} store={store} />
        ))}
    </>
  );
}

function useActivityTracking(store: RoomStore): void {
  const orgId = useRoomValue(({ roomInfo }) => roomInfo?.orgId);
  const orgName = useRoomValue(({ roomInfo }) => roomInfo?.orgName);
  useEffect(() => {
    const { roomInfo, agents } = store.getView();
    trackRoomEntered({ orgId: roomInfo?.orgId, orgName: roomInfo?.orgName, agentCount: agents.length });
  }, [store]);
  useEffect(() => {
    if (orgId) identifyGroup({ id: orgId, name: orgName });
  }, [orgId, orgName]);
}

/** Keeps the room's record in step with what others change. */
function useSettingsPushes(store: RoomStore): void {
  const { roomId } = useRoomContext();
  useRoomEvent('control-mode-updated', (controlMode) => store.patchRoomInfo(() => ({ controlMode })));
  useRoomEvent('room-status', (status) => store.patchRoomInfo(() => ({ status })));
  useRoomEvent('integration-updated', ({ roomId: changed, branch, prUrl, integratorAgentId, job }) => {
    if (changed !== roomId) return;
    store.patchRoomInfo((room) => ({
      integrationBranch: branch || room.integrationBranch,
      integrationPrUrl: prUrl || room.integrationPrUrl,
      integrationAgentId: integratorAgentId || room.integrationAgentId,
      integrationJob: job ?? room.integrationJob,
    }));
  });
  // With an agent's id before it, or alone.
  useRoomEvent('cursor-session-updated', (...args) =>
    store.patchRoomInfo(() => ({ cursorSessionId: (args.length > 1 ? args[1] : args[0]) ?? undefined })),
  );
}

/** Asks the server whether texts that are back have arrived after all. */
function useDoubts(): void {
  const { socket, connected, takesMessageIds } = useRoomContext();
  const ids = useIdsInDoubt();
  useEffect(() => {
    if (ids && connected && takesMessageIds) socket?.emit('find-messages', ids.split(' '));
  }, [ids, socket, connected, takesMessageIds]);
  useRoomEvent('messages-found', settleDoubts);
}

/** What changed while the line was down, nobody tells again. */
function useRecordAfterReconnecting(store: RoomStore): void {
  const { roomId, connected } = useRoomContext();
  const wasConnected = useRef(false);
  useEffect(() => {
    if (!connected) return;
    if (wasConnected.current) fetchRoom(roomId).then(store.setRoomInfo, () => {});
    wasConnected.current = true;
  }, [connected, roomId, store]);
}

/**
 * The record also says what the person may do here, by their roles, and where the agent added last works, which the next
 * one is offered. Only the lists of members, workspaces and agents tell of a change.
 */
function useRecordInStep(store: RoomStore): void {
  const { roomId } = useRoomContext();
  const isOrgManager = useCanManageOrg(useRoomValue(({ roomInfo }) => roomInfo?.orgId) ?? '');
  const basis = useRoomValue(({ liveMembers, userId, agents }) => {
    const role = liveMembers.find((member) => member.userId === userId)?.role;
    return role && `${role} ${isOrgManager} ${agents.at(-1)?.id}`;
  });
  const former = useRef(basis);
  useEffect(() => {
    if (!basis || basis === former.current) return;
    if (former.current) fetchRoom(roomId).then(store.setRoomInfo, () => {});
    former.current = basis;
  }, [basis, roomId, store]);
}

interface AgentModelsProps {
  agentId: string;
  backend: AgentBackendKind;
  store: RoomStore;
}

/** Asks the agent's tool what it can use, once it is on view. Its last answer stands in meanwhile. */
function AgentModels({ agentId, backend, store }: AgentModelsProps) {
  const { roomId } = useRoomContext();
  useEffect(() => {
    const key = `room:${roomId}:agent:${agentId}:${backend}`;
    const take = (models: ModelOption[]) =>
      store.choose({ modelsByAgent: { ...store.getView().modelsByAgent, [agentId]: models } });
    const cached = getCachedModels(key);
    if (cached) take(cached);
    const left = new AbortController();
    const { signal } = left;
    const ask = () =>
      fetchRoomModels(roomId, agentId, signal).then(
        (models) => {
          if (signal.aborted || models.length === 0) return;
          setCachedModels(key, models);
          take(models);
          if (store.getView().selectedAgentId === agentId) store.choose({ modelError: '' });
        },
        (error) => {
          // Of the other tools the main models are known anyway.
          if (signal.aborted || cached || backend !== 'cursor' || store.getView().selectedAgentId !== agentId) return;
          store.choose({ modelError: failureText(error, 'Failed to load models') });
        },
      );
    const endTurn = askInTurn(ask);
    return () => {
      left.abort();
      endTurn();
    };
  }, [roomId, agentId, backend, store]);
  return null;
}

/** Who comes by the link of a review request has seen it. */
function useLinkedPing(): void {
  const { roomId, variant, userId, userName } = useRoomContext();
  const readSearch = useReadSearch();
  const { replace } = useRouter();
  const linked = useSearchParams().get('ping');
  const pingId = variant !== 'tile' && userId ? linked : null;
  const acknowledge = useEffectEvent(async (pingId: string) => {
    // At once, so that the same link leads there again while the server is away.
    const search = readSearch();
    search.delete('ping');
    replace(`${roomHref(roomId)}${search.size > 0 ? `?${search}` : ''}`);
    try {
      await ackRoomPing(roomId, pingId, userName);
    } catch (error) {
      console.warn('Failed to ack review ping:', failureText(error));
    }
  });
  useEffect(() => {
    if (pingId) void acknowledge(pingId);
  }, [pingId]);
}
