import { platformConfig } from '../../api/platform';

/** The address under which a person joins a room. */
export const inviteUrl = (code: string): string => `${platformConfig.publicWebOrigin()}/invite/${code}`;

const DATE_AND_TIME = { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const;

/** When a link was made or ends; "" for a time that is none. */
export function formatWhen(ts: number): string {
  const date = new Date(ts);
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleString(undefined, DATE_AND_TIME);
}
