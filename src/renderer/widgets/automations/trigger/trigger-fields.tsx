import { EventFields } from './event-fields';
import { ScheduleFields } from './schedule-fields';
import type { TriggerDraft } from './trigger-draft';

interface Props {
  draft: TriggerDraft;
  onChange: (draft: TriggerDraft) => void;
  /** Absent while it isn't known. */
  orgId?: string;
  /** Gets the sample of the chosen event type, and null whenever there is none. */
  onSamplePayload?: (sample: unknown) => void;
}

/** The fields of the draft's kind. */
export function TriggerFields({ draft, onChange, ...rest }: Props) {
  const update = (patch: Partial<TriggerDraft>) => onChange({ ...draft, ...patch });
  if (draft.kind === 'schedule') return <ScheduleFields draft={draft} update={update} />;
  return draft.kind === 'composio_event' && <EventFields draft={draft} update={update} {...rest} />;
}
