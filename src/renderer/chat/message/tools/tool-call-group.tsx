import { useCallback, useState } from 'react';
import type { ChatMessage } from '../../../../common/chat';
import { createStore } from '../../../lib/store';
import type { ToolsEntry } from '../../timeline/timeline';
import { CallExtra, type OnRevertMessage } from './call-extra';
import { SpawnedIssueCard } from './spawned-issue-card';
import { spawnedBatches } from './spawned-issues';
import { ToolCallsSection } from './tool-calls-section';

interface Props {
  entries: ToolsEntry[];
  /** Absent where no revert is offered. */
  onRevertMessage?: OnRevertMessage;
}

/** A group that is first drawn while its agent works in it starts open. */
export const isLive = (entries: ToolsEntry[]): boolean => entries.some(({ message }) => message.status === 'streaming');

const isStep = ({ type, message }: ToolsEntry) =>
  type === 'tool' ? message.role === 'tool' : /\S/.test(message.thinking ?? '');

/** A run of tool calls, with what the agent thought between them. */
export function ToolCallGroup({ entries, onRevertMessage }: Props) {
  const [confirming] = useState(() => createStore<string | null>(null));
  const renderCallExtra = useCallback(
    (message: ChatMessage) => <CallExtra message={message} confirming={confirming} onRevertMessage={onRevertMessage} />,
    [confirming, onRevertMessage],
  );
  return (
    <>
      {spawnedBatches(entries).map(({ id, batch }) => (
        <SpawnedIssueCard key={id} batch={batch} />
      ))}
      <ToolCallsSection
        steps={entries.filter(isStep)}
        defaultExpanded={isLive(entries)}
        renderCallExtra={renderCallExtra}
      />
    </>
  );
}
