import type { HostPushes, HostPushName } from '../common/desktop';
import type { DesktopShell } from '../platform/shell';

export type Broadcast = <K extends HostPushName>(channel: K, payload: HostPushes[K]) => void;

/** Sends one push to every open window. */
export function broadcastTo(shell: Pick<DesktopShell, 'windows'>): Broadcast {
  return (channel, payload) => {
    for (const window of shell.windows()) {
      if (!window.destroyed) window.push(channel, payload);
    }
  };
}
