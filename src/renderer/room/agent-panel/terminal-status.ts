import type { TerminalState } from '../../../common/room-events';

export const STATUS_LABEL: Record<TerminalState, string> = {
  connecting: 'Connecting',
  open: 'Connected',
  closed: 'Closed',
  error: 'Error',
};

export const STATUS_DOT: Record<TerminalState, string> = {
  connecting: 'animate-live bg-warning',
  open: 'bg-success',
  closed: 'bg-faint',
  error: 'bg-danger',
};
