import { type EditedFrom, hasChangedSince } from '../../common/fingerprint';
import { conflict } from './failure';

/** Nobody's text is replaced by one that was written without knowing it. */
export function requireUnchanged(record: object, editedFrom?: EditedFrom): void {
  if (hasChangedSince(record, editedFrom)) {
    throw conflict(
      'Somebody has saved this since you began to change it. Nothing of yours is lost: look at their text first.',
      'record_changed',
    );
  }
}
