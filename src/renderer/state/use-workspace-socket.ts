import { useEffect, useEffectEvent } from 'react';
import { io } from 'socket.io-client';
import { platformConfig } from '../api/platform';
import { socketAuth } from '../api/token';
import { notifyOrgsChanged } from '../api/workspace-scope';
import { useOnView } from '../lib/on-view';

type WorkspaceEvent =
  | 'memory-updated'
  | 'memory-proposal'
  | 'memory-epoch-bumped'
  | 'integration-status'
  | 'lease-requested'
  | 'lease-updated'
  // The connection stands, at first or again; what was said before went unheard.
  | 'connect';

/**
 * Hears what changes in a workspace while the screen is on view. Each event only means "load again", and so does the
 * `connect` with which a screen comes back.
 */
export function useWorkspaceSocket(
  orgId: string | undefined,
  handlers: Partial<Record<WorkspaceEvent, (...args: unknown[]) => void>>,
): void {
  const dispatch = useEffectEvent((event: WorkspaceEvent, args: unknown[]) => {
    if (Object.hasOwn(handlers, event)) handlers[event]?.(...args);
  });
  const onView = useOnView();
  useEffect(() => {
    if (!orgId || !onView) return;
    const socket = io(platformConfig.socketUrl, {
      path: '/socket.io/',
      transports: ['websocket'],
      query: { workspace: orgId },
      auth: socketAuth,
      reconnectionAttempts: 10,
      forceNew: true,
    });
    socket.onAny((event, ...args) => dispatch(event, args));
    socket.on('connect', () => dispatch('connect', []));
    // The server sends away, and doesn't let back in, who is no member any more.
    socket.on('disconnect', (reason) => reason === 'io server disconnect' && notifyOrgsChanged());
    socket.on('connect_error', () => socket.active || notifyOrgsChanged());
    return () => void socket.offAny().disconnect();
  }, [orgId, onView]);
}
