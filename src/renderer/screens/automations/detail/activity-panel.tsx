import { Activity } from 'lucide-react';
import type { AutomationEvent } from '../../../../common/automations';
import { EmptyHint } from '../../../kit/empty-hint';
import { SectionHeader } from '../../../kit/section-header';
import { cn } from '../../../lib/cn';
import { eventDotClass, formatDateTime } from '../../../widgets/automations/automation-labels';
import { automationActivityMessage, kindInWords } from './run-texts';

export function ActivityPanel({ events }: { events: AutomationEvent[] }) {
  return (
    <section>
      <SectionHeader
        icon={Activity}
        title="Activity"
        description="Configuration changes, trigger fires, run lifecycle, and approval events."
      />
      {events.length === 0 && <EmptyHint icon={Activity} title="No activity" />}
      <ol className="rounded-lg border border-line bg-surface p-4 empty:hidden">
        {events.map((event) => (
          <li
            key={event.id}
            className="relative pb-3.5 pl-5 before:absolute before:top-4.5 before:-bottom-0.5 before:left-[3.5px] before:w-px before:bg-line last:pb-0 last:before:hidden"
          >
            <span
              aria-hidden
              className={cn('absolute top-1.5 left-0 size-2 rounded-full', eventDotClass(event.kind))}
            />
            <p className="break-words text-ink">{automationActivityMessage(event)}</p>
            <p className="text-xs text-faint tabular-nums">
              <span className="capitalize">{kindInWords(event.kind)}</span> · {formatDateTime(event.createdAt)}
              {event.runId && ` · run ${event.runId.slice(0, 10)}`}
            </p>
          </li>
        ))}
      </ol>
    </section>
  );
}
