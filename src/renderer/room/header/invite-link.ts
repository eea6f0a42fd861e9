import { platformConfig } from '../../api/platform';

/** The address under which a person joins a room. */
export const inviteUrl = (code: string): string => `${platformConfig.publicWebOrigin()}/invite/${code}`;
