import { Container, FileTerminal, ListOrdered } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { AGENT_BACKENDS } from '../../../../common/agent-tools';
import type { MachineSetupCommands } from '../../../../common/api/machines';
import { Tabs } from '../../../kit/tabs';
import { cloudBackendName, toolNames } from '../../../widgets/machines/agent-backends';
import { CodeBlock, CopyLine, InlineCode } from './copyable-code';

const TABS = [
  { id: 'script', label: 'Install script', icon: FileTerminal },
  { id: 'manual', label: 'Manual', icon: ListOrdered },
  { id: 'docker', label: 'Docker', icon: Container },
] as const;

const MAX_LINE = 72;

const Note = ({ children }: { children: ReactNode }) => <p className="text-sm text-muted">{children}</p>;

export function SetupCommands({ commands }: { commands: MachineSetupCommands }) {
  const [tab, setTab] = useState<keyof MachineSetupCommands>('script');
  return (
    <div className="-mt-2 flex flex-col gap-3">
      <Tabs label="How to install" tabs={TABS} active={tab} onChange={setTab} />
      {tab === 'script' && (
        <>
          <CodeBlock text={commands.script} />
          <Note>
            Adds ~/.local/bin to PATH, installs {AGENT_BACKENDS.map(cloudBackendName).join(' / ')}, installs the Nuvra
            CLI, connects this machine, and starts a boot service so those CLIs show as installed. Linux and macOS.
          </Note>
        </>
      )}
      {tab === 'manual' && (
        <>
          <ol className="flex flex-col gap-3">
            {commands.manual.map(({ title, command }, index) => (
              <li key={title} className="flex flex-col gap-1.5">
                <p className="flex items-center gap-2 text-ui font-medium">
                  <span className="flex size-5 items-center justify-center rounded-full bg-control text-2xs text-secondary">
                    {index + 1}
                  </span>
                  {title}
                </p>
                {command.includes('\n') || command.length > MAX_LINE ? (
                  <CodeBlock text={command} />
                ) : (
                  <CopyLine command={command} />
                )}
              </li>
            ))}
          </ol>
          <Note>
            Needs Node 20+ and curl. Run steps in order: PATH first, then agent CLIs, then Nuvra, then the service (so
            the worker inherits PATH). Refresh Machines after the worker is online.
          </Note>
        </>
      )}
      {tab === 'docker' && (
        <>
          <CodeBlock text={commands.docker} />
          <Note>
            The container downloads {toolNames('and')} at its first start, which takes a few minutes. Work folders live
            in the <InlineCode>nuvra-work</InlineCode> volume.
          </Note>
        </>
      )}
    </div>
  );
}
