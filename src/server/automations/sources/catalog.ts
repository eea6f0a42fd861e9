/*
 * Decides which events a connection can offer, checks the settings given for one of them, and
 * describes an event type as JSON Schema. The provider and, for Sentry, the stored token pick the
 * list; the lookup by slug searches that same list, so a slug that belongs to another provider is
 * refused. The polling itself is left to the event types.
 */
import type { TriggerType } from '../../../common/automations';
import { catalogItem, inferMcpBrandFromUrl } from '../../../common/integration-catalog';
import type { ServerContext } from '../../core/app';
import { badInput, conflict } from '../../core/failure';
import type { ConnectionRow } from '../../integrations/connection';
import { requireSecret } from '../../integrations/credentials';
import type { EventType } from './event-type';
import { GITHUB_EVENTS } from './github';
import { LINEAR_EVENTS } from './linear';
import { noSentryToken, SENTRY_EVENTS, SENTRY_SCHEME } from './sentry';

/** The events that a connection has; one without any is refused with a sentence. */
export function eventTypesOf(ctx: ServerContext, connection: ConnectionRow): EventType[] {
  const { provider, label } = connection;
  if (provider === 'github') return GITHUB_EVENTS;
  if (provider === 'linear') return LINEAR_EVENTS;
  if (provider === 'sentry' || provider === 'custom') {
    const secret = requireSecret(ctx, connection);
    // The prefix decides for a custom connection too, whatever its address. The `in` test comes
    // first because a secret may have no token.
    if ('token' in secret && secret.token.startsWith(SENTRY_SCHEME)) return SENTRY_EVENTS;
    if (provider === 'sentry' || inferMcpBrandFromUrl(secret.url) === 'sentry') throw noSentryToken();
  }
  throw conflict(
    `This server can't hear events of ${provider === 'custom' ? label : (catalogItem(provider)?.name ?? label)}.`,
  );
}

export function eventTypeOf(ctx: ServerContext, connection: ConnectionRow, slug: string): EventType {
  const type = eventTypesOf(ctx, connection).find((each) => each.slug === slug);
  if (!type) throw badInput(`Choose one of the events of ${connection.label}.`);
  return type;
}

/** The settings that the type knows, in its order. They go into addresses, so each is one plain name. */
export function checkedSettings({ settings }: EventType, given: Record<string, unknown>): Record<string, string> {
  const checked: Record<string, string> = {};
  for (const [name, { title, isRequired }] of Object.entries(settings)) {
    // Null and undefined count as not given, while the number 42 becomes “42”.
    const value = String(given[name] ?? '').trim();
    if (!value && isRequired) throw badInput(`This event needs the setting “${title}”.`);
    if (!value) continue;
    // The lookahead refuses names of dots alone: “..” would climb a level in an address, while
    // “my.repo” passes.
    if (!/^(?!\.+$)[\w.-]{1,100}$/.test(value)) {
      throw badInput(`The setting “${title}” is one name of letters, digits, dots and hyphens.`);
    }
    checked[name] = value;
  }
  return checked;
}

function schemaOf(example: unknown): object {
  // The first element stands for all: `['bug']` gives items of type string with the example “bug”.
  // A sample's list therefore needs at least one element.
  if (Array.isArray(example)) return { type: 'array', items: schemaOf(example[0]) };
  if (typeof example !== 'object' || example === null) return { type: typeof example, example };
  const properties = Object.entries(example).map(([name, value]) => [name, schemaOf(value)]);
  return { type: 'object', properties: Object.fromEntries(properties) };
}

/**
 * The payload's schema is derived from the sample, so a member that the sample lacks is missing
 * from the schema too.
 */
export function triggerTypeOf({ slug, name, description, settings, sample }: EventType): TriggerType {
  const fields = Object.entries(settings);
  const properties = fields.map(([key, { title, description }]) => [key, { type: 'string', title, description }]);
  const required = fields.filter(([, { isRequired }]) => isRequired).map(([key]) => key);
  const config = { type: 'object', properties: Object.fromEntries(properties), required };
  return { slug, name, description, config, payload: schemaOf(sample) };
}
