import type { WorkerLogLevel } from '../../common/desktop';

export type WorkerLogger = Record<WorkerLogLevel, (message: string) => void>;
