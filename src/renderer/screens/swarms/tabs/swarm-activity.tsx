/*
 * Lists a swarm's events as rows with a time, a coloured kind and a message, in the order in which
 * they are given. The kind picks the tone, and together with the tone decides how the message is
 * drawn: as a link, as raw text or with its Markdown signs removed. An empty list shows a hint
 * instead.
 */
import { Activity } from 'lucide-react';
import { withoutMarkdownSigns } from '../../../../common/notification-preview';
import type { SwarmAgent, SwarmEvent } from '../../../../common/swarms';
import type { BadgeTone } from '../../../kit/badge';
import { cardRowClass } from '../../../kit/card-row';
import { EmptyHint } from '../../../kit/empty-hint';
import { PageRows } from '../../../kit/page-rows';
import { cn } from '../../../lib/cn';
import { Link } from '../../../navigation/router';
import { RelativeTime } from '../model/relative-time';
import { labelFor } from '../model/swarm-formats';
import { TONE_TEXT } from '../model/swarm-meta';

/**
 * A kind that isn't listed gets the neutral tone. The danger entries do more than colour: their
 * messages are shown unaltered, so giving a kind that tone also changes how its text is drawn.
 */
const EVENT_TONE: Record<string, BadgeTone> = {
  cycle_failed: 'danger',
  agent_error: 'danger',
  no_board_contact: 'warning',
  capacity_backoff: 'warning',
  stall: 'warning',
  budget_warning: 'warning',
  limit_budget: 'danger',
  limit_deadline: 'danger',
  limit_max_cycles: 'danger',
  done: 'success',
  build_approved: 'success',
  verification: 'success',
  agent_spawned: 'accent',
};

/**
 * The height of a row with one line of text; a message that wraps makes its row taller.
 */
const ROW_HEIGHT = 35;
const eventId = ({ id }: SwarmEvent) => id;

export function SwarmActivity({ events, agents }: { events: SwarmEvent[]; agents: SwarmAgent[] }) {
  if (events.length === 0) return <EmptyHint icon={Activity} title="No activity" />;
  return (
    <PageRows label="Activity" rows={events} rowKey={eventId} rowHeight={ROW_HEIGHT} keepsPlace>
      {(event) => {
        const { kind, message, agentId, createdAt } = event;
        // The agent's name is put before the message only if the message has no "@" in it, so that
        // a text which already mentions a handle isn't given a second one. The test is for the
        // sign alone, wherever it stands.
        const agent = message.includes('@') ? '' : labelFor(agents, agentId);
        // The row function gets the event without an index, so first and last are found by
        // comparing objects with the ends of the array. For an opened pull request the message
        // itself is the link target, so it has to be a bare address with no words around it.
        return (
          <div
            className={cn(
              cardRowClass(event === events[0], event === events.at(-1)),
              'flex flex-wrap items-baseline gap-x-4 px-4 py-2 text-ui',
            )}
          >
            <RelativeTime time={createdAt} className="w-14 shrink-0 text-xs text-faint tabular-nums" />
            <span className={cn('w-36 shrink-0 truncate font-mono text-xs', TONE_TEXT[EVENT_TONE[kind] ?? 'neutral'])}>
              {kind}
            </span>
            <p className="min-w-0 grow basis-80 break-words text-ink">
              {agent && <span className="text-muted">{agent} </span>}
              {/* A failure is quoted to the letter. */}
              {kind === 'pull_request_opened' ? (
                <Link href={message} className="text-accent-text hover:underline">
                  {message}
                </Link>
              ) : EVENT_TONE[kind] === 'danger' ? (
                message
              ) : (
                withoutMarkdownSigns(message)
              )}
            </p>
          </div>
        );
      }}
    </PageRows>
  );
}
