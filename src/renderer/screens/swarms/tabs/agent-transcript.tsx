/*
 * Fetches an agent's messages and notes and draws them as a brief, working notes and a list of
 * entries grouped by cycle. The fetched messages are sorted and marked once per change, then
 * handed to a paged list that draws each through a memoized item. Polling depends on the agent's
 * status, and a key made of status and cycle count marks when the transcript may have changed. The
 * brief comes with the agent itself, so it can show before the fetch is done.
 */
import { memo, useMemo } from 'react';
import { withoutMarkdownSigns } from '../../../../common/notification-preview';
import type { SwarmAgent, SwarmAgentMessage } from '../../../../common/swarms';
import { fetchSwarmAgentMessages } from '../../../api/swarms';
import { Markdown } from '../../../content/markdown/markdown';
import { Banner } from '../../../kit/banner';
import { LoadError } from '../../../kit/load-error';
import { PageRows } from '../../../kit/page-rows';
import { ScrollBox } from '../../../kit/scroll-box';
import { cn } from '../../../lib/cn';
import { keeping } from '../../../lib/keep-unchanged';
import { withoutTerminalCodes } from '../../../lib/terminal-codes';
import { useRefreshed } from '../../../lib/use-refreshed';
import { formatMoment } from '../model/swarm-formats';
import { CARD, Titled } from '../model/swarm-marks';

const POLL_MS = 4000;
/**
 * One figure for rows that differ a lot in height, from a single tool line to a long Markdown
 * panel, so it can only be an estimate.
 */
const ENTRY_HEIGHT = 36;
const PANEL = cn(CARD, 'px-3 py-2.5');

/**
 * A message with its place in the sorted list worked out. The flag holds for that order only:
 * cycles 1, 1, 2 are sorted to 2, 1, 1 and get true, true, false. The first entry always gets
 * true, since there is no entry before it to compare with. Sorting is stable, so messages of one
 * cycle keep the order in which they arrived.
 */
interface Entry {
  message: SwarmAgentMessage;
  startsCycle: boolean;
}

const entryId = ({ message }: Entry) => message.id;

/** The newest cycle first, each in its own order. */
const entriesOf = (messages: SwarmAgentMessage[]): Entry[] =>
  messages
    .toSorted((a, b) => b.cycle - a.cycle)
    .map((message, index, all) => ({ message, startsCycle: message.cycle !== all[index - 1]?.cycle }));

/** An agent's brief, notes and cycles, followed while it runs. */
export function AgentTranscript({ swarmId, agent }: { swarmId: string; agent: SwarmAgent }) {
  const isRunning = agent.status === 'running';
  // The third argument changes when the agent starts or stops and when its count grows, for
  // example from "true 3" to "false 4". The interval is 0 for an agent that isn't running.
  const { data, error, loading, reload } = useRefreshed(
    agent.id,
    keeping((agentId) => fetchSwarmAgentMessages(swarmId, agentId)),
    // With the count, since a short cycle can begin and end between two snapshots.
    `${isRunning} ${agent.cycles}`,
    { every: isRunning ? POLL_MS : 0 },
  );
  // The empty fallback is created inside the memo. As a dependency it would be a new array on each
  // render, and the entries would be rebuilt each time.
  const entries = useMemo(() => entriesOf(data?.messages ?? []), [data?.messages]);

  // The message about no cycles waits for data, so it isn't shown while the first load is under
  // way. The negative margin on the list takes back the 16px gap of the column, because the first
  // row always has a cycle heading with 16px of its own padding.
  return (
    <div className="flex flex-col gap-4">
      {agent.brief && (
        <Titled title="Brief">
          <p className="break-words whitespace-pre-wrap text-secondary">{withoutMarkdownSigns(agent.brief)}</p>
        </Titled>
      )}
      <Titled title="Working notes">
        {data?.notesMd ? (
          <Markdown byAgent content={data.notesMd} className={PANEL} />
        ) : (
          <p className="text-muted">No notes yet.</p>
        )}
      </Titled>
      {error && <LoadError message={error} onRetry={reload} />}
      {loading && <p className="animate-late text-muted">Loading transcript…</p>}
      {data && entries.length === 0 && <p className="text-muted">This agent has not run a cycle yet.</p>}
      <div className="-mt-4">
        <PageRows rows={entries} rowKey={entryId} rowHeight={ENTRY_HEIGHT} keepsPlace>
          {({ message, startsCycle }) => (
            <div className="pb-1.5">
              {startsCycle && (
                <h3 className="pt-4 pb-1.5 font-medium text-ink">
                  Cycle {message.cycle}{' '}
                  <span className="ml-1 text-xs font-normal whitespace-nowrap text-faint">
                    {formatMoment(message.ts)}
                  </span>
                </h3>
              )}
              <TranscriptItem message={message} />
            </div>
          )}
        </PageRows>
      </div>
    </div>
  );
}

/**
 * Memoized on the message object, so an item is drawn again only when a refresh brings a different
 * object for it. The roles user, tool and error have their own forms, and whatever is left falls
 * through to Markdown.
 */
const TranscriptItem = memo(function TranscriptItem({ message }: { message: SwarmAgentMessage }) {
  const { role, content, toolName, status } = message;
  if (role === 'user') {
    return (
      <details className="rounded-md border border-line bg-sunken text-sm">
        <summary className="px-2.5 py-1.5 text-muted hover:text-ink">Cycle prompt from Nuvra</summary>
        <ScrollBox className="max-h-96">
          <pre className="px-2.5 pb-2 font-mono break-words whitespace-pre-wrap text-secondary">{content}</pre>
        </ScrollBox>
      </details>
    );
  }
  if (role === 'tool') {
    // Cleaned once for both uses: the line is cut to one row, and the title attribute holds the
    // whole text.
    const shown = withoutTerminalCodes(content);
    return (
      <p title={shown} className="truncate px-1 font-mono text-sm text-secondary">
        {status === 'running' ? <span className="text-warning-text">…</span> : <span className="text-faint">·</span>}{' '}
        <span className="text-muted">{toolName}</span> {shown}
      </p>
    );
  }
  if (role === 'error') {
    return <Banner tone="danger">{content}</Banner>;
  }
  return <Markdown byAgent content={content} className={PANEL} />;
});
