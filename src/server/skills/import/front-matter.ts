import { z } from 'zod';
import { SKILL_CATEGORIES, SKILL_LIMITS } from '../../../common/api/skills';
import { splitFrontMatter } from '../../../common/skill-files';

/** In characters. The parser takes long over much more, and no real front matter comes near it. */
const MAX_YAML = 8000;
const MAX_LICENSE = 120;

/** A text on one line and of at most `max` characters, never cut inside one. */
export const oneLine = (text: string, max: number): string =>
  text
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim()
    .slice(0, max)
    .replace(/\p{Cs}/gu, '')
    .trim();

const text = z.string().catch('');
const tagList = z.union([z.array(text), z.string().transform((tags) => [tags])]).catch([]);
const fields = z.object({
  name: text,
  description: text,
  license: text,
  category: text,
  tags: tagList,
  // Where skills put what their format has no field for.
  metadata: z.object({ category: text, tags: tagList }).catch({ category: '', tags: [] }),
});

async function parseFields(markdown: string): Promise<unknown> {
  const yaml = splitFrontMatter(markdown)?.yaml;
  if (yaml === undefined) return /^\uFEFF?---\s/.test(markdown) ? null : {};
  if (yaml.length > MAX_YAML) return null;
  const { parse } = await import('yaml');
  try {
    // Every value is text under this schema, also a name such as 2048.
    return parse(yaml, { schema: 'failsafe', logLevel: 'error' }) || {};
  } catch {
    return null;
  }
}

/** What a skill says about itself, cut to what a save accepts. Empty without front matter, null when that is broken. */
export async function readFrontMatter(markdown: string) {
  const { data } = fields.safeParse(await parseFields(markdown));
  if (!data) return null;
  const category = (data.category || data.metadata.category).trim().toLowerCase();
  // The editor parts tags at commas, so none may hold one.
  const tags = [...data.tags, ...data.metadata.tags]
    .flatMap((tag) => tag.split(','))
    .map((tag) => oneLine(tag, SKILL_LIMITS.tag))
    .filter(Boolean);
  return {
    name: oneLine(data.name, SKILL_LIMITS.name),
    description: oneLine(data.description, SKILL_LIMITS.description),
    license: oneLine(data.license, MAX_LICENSE),
    categoryId: SKILL_CATEGORIES.find(({ id }) => id === category)?.id,
    tags: [...new Set(tags)].slice(0, SKILL_LIMITS.tags),
  };
}
