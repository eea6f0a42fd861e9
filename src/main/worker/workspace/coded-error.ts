import type { FailureCode } from '../../../common/failure-codes';

/** A failure that a program acts on, whatever its sentence says. */
export const codedError = (sentence: string, code: FailureCode) => Object.assign(new Error(sentence), { code });
