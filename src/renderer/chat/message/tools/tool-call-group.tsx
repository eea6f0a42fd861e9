import type { ToolsEntry } from '../../timeline/timeline';
import { CallsWorkspace } from './call-connection';
import type { OnRevertMessage } from './call-extra';
import { SpawnedIssueCard } from './spawned-issue-card';
import { spawnedBatches } from './spawned-issues';
import { isLive } from './tool-call-entry';
import { ToolCallsSection } from './tool-calls-section';

interface Props {
  entries: ToolsEntry[];
  /** The workspace whose connections name the calls. */
  orgId?: string | null;
  /** Absent where no revert is offered. */
  onRevertMessage?: OnRevertMessage;
}

const isStep = ({ type, message }: ToolsEntry) =>
  type === 'tool' ? message.role === 'tool' : /\S/.test(message.thinking ?? '');

/** A run of tool calls, with what the agent thought between them. */
export function ToolCallGroup({ entries, orgId, onRevertMessage }: Props) {
  return (
    <CallsWorkspace value={orgId ?? null}>
      {spawnedBatches(entries).map(({ id, batch }) => (
        <SpawnedIssueCard key={id} batch={batch} />
      ))}
      <ToolCallsSection
        steps={entries.filter(isStep)}
        defaultExpanded={isLive(entries)}
        onRevertMessage={onRevertMessage}
      />
    </CallsWorkspace>
  );
}
