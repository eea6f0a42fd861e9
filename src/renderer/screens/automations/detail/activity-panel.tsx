/*
 * Shows an automation's events as one list, newest id first, and fetches the older ones on
 * request. The `newest` prop is shown at once; pressing the button sets `wantsAll`, which gives
 * the resource hook a key, and its answer is merged in on the next render. The button goes away
 * once that answer is there, and doesn't appear if `newest` is shorter than `NEWEST_EVENTS`.
 */
import { Activity } from 'lucide-react';
import { useState } from 'react';
import { type AutomationEvent, NEWEST_EVENTS } from '../../../../common/automations';
import { fetchAutomationActivity } from '../../../api/automations';
import { Button } from '../../../kit/button';
import { EmptyHint } from '../../../kit/empty-hint';
import { PageRows } from '../../../kit/page-rows';
import { SectionHeader } from '../../../kit/section-header';
import { StatusLine } from '../../../kit/settings/status-line';
import { cn } from '../../../lib/cn';
import { useResource } from '../../../lib/resource';
import { eventDotClass, formatDateTime } from '../../../widgets/automations/automation-labels';
import { automationActivityMessage, kindInWords } from './run-texts';

const idOf = ({ id }: AutomationEvent) => id;

/** The `newest` come with the automation and stay up to date, all others when somebody asks for them. */
export function ActivityPanel({ automationId, newest }: { automationId: string; newest: AutomationEvent[] }) {
  const [wantsAll, setWantsAll] = useState(false);
  // A null key stands for no request yet; the automation's id takes its place once the person
  // asks.
  const { data, error, loading } = useResource(wantsAll ? automationId : null, fetchAutomationActivity);
  // The fetched list can overlap with `newest`. An event in both is kept from `newest`, the copy
  // that stays up to date, and row keys stay unique.
  const known = new Set(newest.map(idOf));
  const older = (data ?? []).filter(({ id }) => !known.has(id));
  // Ids are compared as numbers because as text "9" would sort above "10".
  const events = [...newest, ...older].sort((a, b) => Number(b.id) - Number(a.id));
  return (
    <section>
      <SectionHeader
        icon={Activity}
        title="Activity"
        description="Configuration changes, trigger fires, run lifecycle, and approval events."
      />
      {events.length === 0 && <EmptyHint icon={Activity} title="No activity" />}
      {events.length > 0 && (
        <div className="rounded-lg border border-line bg-surface p-4">
          <PageRows label="Activity" rows={events} rowKey={idOf} rowHeight={46}>
            {(event) => <Entry event={event} isLast={event === events.at(-1)} />}
          </PageRows>
        </div>
      )}
      <StatusLine error={error} />
      {!data && newest.length >= NEWEST_EVENTS && (
        <Button size="sm" variant="ghost" className="mt-2" busy={wantsAll && loading} onClick={() => setWantsAll(true)}>
          Show older
        </Button>
      )}
    </section>
  );
}

/**
 * Each entry but the last draws a thin line down towards the next dot, so the rows read as one
 * timeline.
 */
const Entry = ({ event, isLast }: { event: AutomationEvent; isLast: boolean }) => (
  <div
    className={cn(
      'relative pl-5',
      !isLast &&
        'pb-3.5 before:absolute before:top-4.5 before:-bottom-0.5 before:left-[3.5px] before:w-px before:bg-line',
    )}
  >
    <span aria-hidden className={cn('absolute top-1.5 left-0 size-2 rounded-full', eventDotClass(event.kind))} />
    <p className="break-words text-ink">{automationActivityMessage(event)}</p>
    <p className="text-xs text-faint tabular-nums">
      <span className="capitalize">{kindInWords(event.kind)}</span> · {formatDateTime(event.createdAt)}
      {event.runId && ` · run ${event.runId.slice(0, 10)}`}
    </p>
  </div>
);
