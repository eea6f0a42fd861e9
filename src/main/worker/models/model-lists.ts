import { isObject, type JsonRecord, parseJson } from '../../../common/json-record';
import type { ModelOption } from '../../../common/worker';
import { asRecord, firstFilledText, firstPresent } from '../events/json';

// What agent tools and model vendors print about their models, read into one form.

const textOf = (fields: JsonRecord, names: string[]) => firstFilledText(fields, names) ?? '';

const MODEL_TOKEN = /^[a-z0-9][\w.-]*$/i;
const SEPARATED_MODEL = /^([a-z0-9][\w.-]*)\s+[-–—|:]\s+(.+)$/i;

/** One list in which the first entry of every id wins. */
export function mergeModelLists(...lists: (ModelOption[] | undefined)[]): ModelOption[] {
  const merged = new Map<string, ModelOption>();
  for (const { id: given, displayName, description, free, group } of lists.flatMap((list) => list ?? [])) {
    const id = given.trim();
    if (!id || merged.has(id)) continue;
    merged.set(id, {
      id,
      displayName: displayName.trim() || displayNameFromId(id),
      ...(description && { description }),
      ...(free && { free }),
      ...(group && { group }),
    });
  }
  return [...merged.values()];
}

/** "claude-opus-4" becomes "Opus 4". */
export function displayNameFromId(id: string): string {
  return id
    .replace(/^claude-/, '')
    .replace(/[_-]+/g, ' ')
    .replace(/(?<!\w)\w/g, (letter) => letter.toUpperCase());
}

function isCodexModelId(id: string): boolean {
  return id === 'auto' || id.startsWith('gpt-') || id.includes('codex') || /^(o1|o3|o4-mini)$|^o[134]-/.test(id);
}

/** Lines like "gpt-5 - GPT-5", under a header. */
export function parseCursorModels(output: string): ModelOption[] {
  const models = cleanLines(output).flatMap((line): ModelOption[] => {
    const [, id, displayName] = /^([a-z0-9][\w.-]*)\s+[-–—]\s+(.+)$/i.exec(line) ?? [];
    return id && displayName ? [{ id, displayName }] : [];
  });
  return mergeModelLists(models);
}

/** JSON somewhere in the text, or else lines. */
export function parseCodexModels(output: string): ModelOption[] {
  const lines = cleanLines(output);
  const text = lines.join('\n');
  const start = text.search(/[[{]/);
  const listed = start < 0 ? [] : parseJson(text.slice(start));
  const fromJson = entriesOf(listed, ['models', 'data', 'items', 'available']).flatMap(codexModel);
  if (fromJson.length > 0) return mergeModelLists(fromJson);
  return mergeModelLists(
    lines.flatMap((line) => {
      if (/^(available )?models:?$/i.test(line)) return [];
      const [, id = line.split(/\s/)[0]!, label = ''] = SEPARATED_MODEL.exec(line) ?? [];
      return MODEL_TOKEN.test(id) ? codexModel({ id, label }) : [];
    }),
  );
}

function codexModel(entry: unknown): ModelOption[] {
  if (typeof entry === 'string') return MODEL_TOKEN.test(entry.trim()) ? codexModel({ id: entry }) : [];
  const fields = asRecord(entry) ?? {};
  const id = textOf(fields, ['id', 'slug', 'model', 'name']);
  if (!isCodexModelId(id)) return [];
  const name = textOf(fields, ['display_name', 'displayName', 'label', 'name']);
  return [{ id, displayName: name === id ? '' : name }];
}

/** Lines like "anthropic/claude-sonnet-4-5". */
export function parseOpencodeModels(output: string): ModelOption[] {
  const models = cleanLines(output).flatMap((id): ModelOption[] => {
    const [, provider, displayName] = /^([a-z0-9][\w.-]*)\/(\S*[^\s/])$/i.exec(id) ?? [];
    if (!provider || !displayName) return [];
    return [{ id, displayName, description: provider[0]!.toUpperCase() + provider.slice(1) }];
  });
  return mergeModelLists(models);
}

/** Anthropic's live list, newest first. */
export function parseAnthropicModels(answer: unknown): ModelOption[] {
  return newestFirst(entriesOf(answer, ['data', 'models', 'items'])).flatMap((entry) => {
    const id = textOf(entry, ['id']);
    return id ? [{ id, displayName: textOf(entry, ['display_name', 'displayName']) }] : [];
  });
}

const NOT_FOR_CODING =
  /embed|whisper|tts|dall-e|davinci|babbage|ada-|realtime|transcribe|moderation|image|audio|sora|^ft:/;
const RANKS = [/codex/, /^gpt-6/, /^gpt-5/, /^o[34]/, /^gpt-4/];

/** The models of OpenAI's live list that code, the strongest kind first. */
export function parseOpenaiModels(answer: unknown): ModelOption[] {
  const rank = (id: string) => {
    const found = RANKS.findIndex((kind) => kind.test(id.toLowerCase()));
    return found < 0 ? RANKS.length : found;
  };
  return newestFirst(entriesOf(answer, ['data', 'models', 'items']))
    .map((entry) => textOf(entry, ['id', 'slug', 'model']))
    .filter((id) => id && isCodexModelId(id) && !NOT_FOR_CODING.test(id.toLowerCase()))
    .sort((a, b) => rank(a) - rank(b))
    .map((id) => ({ id, displayName: '' }));
}

function entriesOf(answer: unknown, names: string[]): unknown[] {
  if (Array.isArray(answer)) return answer;
  const list = firstPresent(asRecord(answer) ?? {}, names);
  return Array.isArray(list) ? list : [];
}

function newestFirst(entries: unknown[]): JsonRecord[] {
  return entries
    .filter(isObject)
    .map((entry) => ({ entry, created: createdMs(entry.created_at ?? entry.createdAt ?? entry.created) }))
    .sort((a, b) => b.created - a.created)
    .map(({ entry }) => entry);
}

/** Seconds, milliseconds or a date, as milliseconds; 0 when it says nothing. */
function createdMs(value: unknown): number {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  if (typeof number === 'number' && number > 0 && Number.isFinite(number))
    return number < 1e12 ? number * 1000 : number;
  return (typeof value === 'string' && Date.parse(value)) || 0;
}

function cleanLines(output: string): string[] {
  return output
    .replace(/\x1b\[[\d;]*[a-z]|\r/gi, '')
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
}
