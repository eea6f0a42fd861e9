import { useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import { APP_NAME } from '../../../common/app-name';
import type { TerminalState } from '../../../common/room-events';
import { cn } from '../../lib/cn';
import type { RoomSocket } from '../live/room-socket';
import { PanelMessage } from './panel-message';
import { NewTerminalButton, ReconnectBar, TerminalTabButtons } from './terminal-bars';
import { MAX_TABS, machineTerminalsKey } from './terminal-keys';
import { CONNECTING, endShell, machineLine, type TerminalStatus } from './terminal-line';
import { machineTabs, useTerminalTabs } from './terminal-tabs';
import type { MachineTerminal } from './workspace-of';
import { Xterm } from './xterm';

const STATUS_LABEL: Record<TerminalState, string> = {
  connecting: 'Connecting',
  open: 'Connected',
  closed: 'Closed',
  error: 'Error',
};

const STATUS_DOT: Record<TerminalState, string> = {
  connecting: 'animate-live bg-warning',
  open: 'bg-success',
  closed: 'bg-faint',
  error: 'bg-danger',
};

/** Shells on an agent's machine. They run on when this is unmounted, until their tab is closed. The caller keys it by machine and agent. */
export function MachineTerminalView({
  socket,
  width,
  ...terminal
}: MachineTerminal & { socket: RoomSocket | null; width: number }) {
  const { tabs, activeId, select, add, remove } = useTerminalTabs(
    machineTerminalsKey(terminal.machineId, terminal.agentId),
    machineTabs,
  );
  const [statuses, setStatuses] = useState<Record<string, TerminalStatus>>({});
  const [generations, setGenerations] = useState<Record<string, number>>({});
  if (!socket) return <PanelMessage>Connecting…</PanelMessage>;

  const setStatus = (id: string, status: TerminalStatus) => setStatuses((all) => ({ ...all, [id]: status }));
  const status = statuses[activeId] ?? CONNECTING;
  // The tab's terminal has to let go of the shell before that can end.
  const reconnect = () => {
    flushSync(() => {
      setStatus(activeId, CONNECTING);
      setGenerations({ ...generations, [activeId]: (generations[activeId] ?? 0) + 1 });
    });
    endShell(machineLine(socket, terminal, activeId));
  };
  const removeTab = (id: string) => {
    flushSync(() => {
      remove(id);
      setStatus(id, CONNECTING);
    });
    endShell(machineLine(socket, terminal, id));
  };

  return (
    <div className="flex h-full flex-col">
      <div className="flex h-10 shrink-0 items-center gap-0.5 border-b border-line pr-3 pl-2">
        <div className="flex min-w-0 gap-0.5 overflow-x-auto [scrollbar-width:none]">
          <TerminalTabButtons tabs={tabs} activeId={activeId} select={select} onRemove={removeTab} />
        </div>
        <NewTerminalButton
          limit={tabs.length >= MAX_TABS ? `Up to ${MAX_TABS} terminals per machine` : undefined}
          onClick={add}
        />
        <span className="ml-auto flex shrink-0 items-center gap-1.5 pl-2 text-xs text-muted">
          <span className={cn('size-1.5 rounded-full', STATUS_DOT[status.state])} />
          {STATUS_LABEL[status.state]}
        </span>
      </div>
      <ReconnectBar {...status} onReconnect={reconnect} />
      {tabs.map(({ id }) => (
        <MachineXterm
          key={`${id} ${generations[id] ?? 0}`}
          {...terminal}
          socket={socket}
          tabId={id}
          hidden={id !== activeId}
          onStatus={(next) => setStatus(id, next)}
        />
      ))}
      {width >= 360 && (
        <p className="shrink-0 border-t border-line px-3 py-1.5 text-xs text-muted">
          Shell on {terminal.machineName || 'this machine'} — not limited to {APP_NAME}'s allowed folders.
        </p>
      )}
    </div>
  );
}

interface XtermProps extends MachineTerminal {
  socket: RoomSocket;
  tabId: string;
  hidden: boolean;
  onStatus: (status: TerminalStatus) => void;
}

function MachineXterm({ socket, machineId, agentId, cwd, tabId, hidden, onStatus }: XtermProps) {
  const line = useMemo(
    () => machineLine(socket, { machineId, agentId, cwd }, tabId),
    [socket, machineId, agentId, cwd, tabId],
  );
  return <Xterm line={line} hidden={hidden} onStatus={onStatus} />;
}
