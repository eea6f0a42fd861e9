import { lookUp } from '../../lib/look-up';

/** The colours of git's status codes; others are muted. */
const STATUS_TONE: Record<string, string> = {
  M: 'text-warning-text',
  A: 'text-success-text',
  D: 'text-danger-text',
  R: 'text-accent-text',
  '??': 'text-success-text',
  UU: 'text-danger-text',
  AA: 'text-danger-text',
  DD: 'text-danger-text',
};

export const gitStatusTone = (code: string): string => lookUp(STATUS_TONE, code) ?? 'text-muted';

/** Both sides have changed the file: it has to be merged by hand. */
export const CONFLICT_STATUS: ReadonlySet<string> = new Set(['UU', 'AA', 'DD', 'AU', 'UA', 'DU', 'UD']);
