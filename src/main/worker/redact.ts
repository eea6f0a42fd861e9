import type { Outgoing } from './outgoing-queue';

const REDACTED = '[redacted]';
/** Anything shorter is no secret, and would be found in ordinary text. */
const MIN_SECRET_LENGTH = 12;

/** The values of a run's variables that are keys or tokens. */
export const secretsOfEnv = (env: Record<string, string>): string[] =>
  Object.entries(env).flatMap(([name, value]) => (/KEY|TOKEN|SECRET|PASSWORD/i.test(name) ? value.trim() : []));

export function redactText(text: string, secrets: string[]): string {
  let result = text;
  for (const secret of secrets) {
    if (secret.length >= MIN_SECRET_LENGTH) result = result.replaceAll(secret, REDACTED);
  }
  return result;
}

/** A text that still grows may end in the middle of a secret, which would get out piece by piece. */
function redactTail(text: string, secrets: string[]): string {
  for (const secret of secrets) {
    if (secret.length < MIN_SECRET_LENGTH) continue;
    const start = text.indexOf(secret.slice(0, MIN_SECRET_LENGTH / 2), Math.max(0, text.length - secret.length));
    if (start >= 0 && secret.startsWith(text.slice(start))) return text.slice(0, start);
  }
  return text;
}

function redactValue(value: unknown, secrets: string[]): unknown {
  if (typeof value === 'string') return redactText(value, secrets);
  if (Array.isArray(value)) return value.map((each) => redactValue(each, secrets));
  if (value === null || typeof value !== 'object') return value;
  return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, redactValue(each, secrets)]));
}

/** An event or an answer without these secrets: everybody in the room reads it, guests too. */
export function redact(item: Outgoing, secrets: string[]): Outgoing {
  const result = redactValue(item, secrets) as Outgoing;
  if (result.event !== 'worker:agent-event') return result;
  const { event } = result.payload;
  if (event.kind === 'assistant_delta' || event.kind === 'thinking_delta') event.text = redactTail(event.text, secrets);
  return result;
}
