import type { FailureCode } from '../../../common/failure-codes';

/** A failure that a program acts on, whatever its sentence says. */
export const codedError = (sentence: string, code: FailureCode) => Object.assign(new Error(sentence), { code });

/** Nothing was pushed, and only another run of the agent can mend that. */
export const needsRun = (why: string) => codedError(`Nothing was pushed: ${why}`, 'needs_run');
