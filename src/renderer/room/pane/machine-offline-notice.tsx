import { MonitorOff } from 'lucide-react';
import { Banner } from '../../kit/banner';
import { useAwayHere } from '../../state/worker-status';
import { PausedNotice } from '../../widgets/machines/paused-notice';
import { useMachineInfo } from '../../widgets/machines/use-machine-info';

interface Props {
  machineId: string;
  /** As the agent's record has it. */
  machineName?: string;
}

/** How to bring back the machine that an agent works on, while it is away. */
export function MachineOfflineNotice({ machineId, machineName }: Props) {
  const machine = useMachineInfo(machineId);
  const here = useAwayHere(machineId);
  if (here === 'paused') return <PausedNotice />;
  if (!machine || machine.online || here) return null;
  return (
    <Banner tone="warning" icon={MonitorOff}>
      <strong className="font-semibold">{machine.name || machineName || "This agent's machine"}</strong> is offline —
      open Nuvra on it or run <code className="rounded-xs bg-control px-1 font-mono text-sm">nuvra start</code> to keep
      going.
    </Banner>
  );
}
