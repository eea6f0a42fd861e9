/** A real voice for the local recogniser, which doesn't understand synthetic ones. */
import { existsSync, readFileSync } from 'node:fs';
import { findLocalRecogniser } from '../src/server/dictation/local-recogniser';

const RECORDING = '/usr/share/pocketsphinx/test/data/goforward.raw';

export const canRecogniseLocally = existsSync(RECORDING) && findLocalRecogniser(process.env.PATH ?? '') !== null;

/** The samples of "go forward ten meters". */
export const goForward = (): Buffer => readFileSync(RECORDING);
