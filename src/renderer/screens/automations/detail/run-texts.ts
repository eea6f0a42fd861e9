import { type AutomationEvent, type AutomationRun, quotesEvent } from '../../../../common/automations';
import { notificationPreview } from '../../../../common/notification-preview';

/** A run's error or summary as one line without Markdown. */
export const runPreview = ({ error, summary }: Pick<AutomationRun, 'error' | 'summary'>): string =>
  notificationPreview(error || summary || '');

/** What a run waits for: if it hasn't begun, what its newest event says. That it is a person stands beside it as its status. */
export const waitOf = ({ id, status }: Pick<AutomationRun, 'id' | 'status'>, events: readonly AutomationEvent[]) => {
  if (status === 'awaiting_approval') return 'Waiting…';
  const newest = status === 'queued' ? events.find(({ runId }) => runId === id) : undefined;
  return newest?.kind === 'run_waiting' ? newest.message : undefined;
};

const looksLikeRunReport = (message: string) =>
  /^#{1,6}\s|## |\|\s*-{3}/.test(message) || (message.length > 180 && /\*\*|\|/.test(message));

export const kindInWords = (kind: string): string => kind.replaceAll('_', ' ');

/** An event's sentence. A whole report is for the run's view. */
export function automationActivityMessage({ kind, message = '' }: Pick<AutomationEvent, 'kind' | 'message'>): string {
  const text = message.trim();
  if (kind === 'run_completed') return 'Run completed';
  // A stranger's title must not pass for the end of a run.
  if (!quotesEvent(kind) && looksLikeRunReport(text)) return kind === 'run_failed' ? 'Run failed' : 'Run completed';
  return text || kindInWords(kind);
}

export const runName = (runId: string): string => `Run ${runId.slice(0, 12)}`;
