import { writePrivateFile } from '../../private-file';
import ask from './ask.mjs?raw';
import gateClient from './gate-client.mjs?raw';
import gatePlugin from './gate-plugin.mjs?raw';
import plugin from './plugin.mjs?raw';
import * as terms from './terms.mjs';

const literal = (value: unknown) => (value instanceof RegExp ? String(value) : JSON.stringify(value));
const PROGRAMS = {
  'ask.mjs': ask,
  'gate-client.mjs': gateClient,
  'gate-plugin.mjs': gatePlugin,
  'plugin.mjs': plugin,
  'terms.mjs': Object.entries(terms)
    .map(([name, value]) => `export const ${name} = ${literal(value)};\n`)
    .join(''),
};

/**
 * Puts one of the small programs beside this, which the agent tools start or load themselves, into a folder with all that
 * it imports. Answers its path.
 */
export function installProgram(folder: string, program: keyof typeof PROGRAMS): string {
  for (const name of ['ask.mjs', 'terms.mjs'] as const) writePrivateFile(folder, name, PROGRAMS[name]);
  return writePrivateFile(folder, program, PROGRAMS[program]);
}
