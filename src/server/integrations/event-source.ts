import type { TriggerType } from '../../common/automations';
import { perServer } from '../core/per-server';
import type { ConnectionRow } from './connection';

/** The feature that listens to connections assigns it in `register`. It refuses one without events with a sentence. */
export const eventSource = perServer(() => ({ typesOf: (_connection: ConnectionRow): TriggerType[] => [] }));
