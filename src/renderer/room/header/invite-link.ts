import { platformConfig } from '../../api/platform';
import { formatDateAndTime } from '../../lib/format-date';

/** The address under which a person joins a room. */
export const inviteUrl = (code: string): string => `${platformConfig.publicWebOrigin()}/invite/${code}`;

/** When a link was made or ends; "" for a time that is none. */
export const formatWhen = (ts: number): string => formatDateAndTime(ts);
