import { z } from 'zod';
import { normalizeSkillPath, SKILL_ENTRY_FILE, sortSkillFiles } from '../skill-files';
import type { AttachedSkill, Skill, SkillCatalog, SkillFile, SkillImportPreview } from '../skills';
import { editedFrom } from './edited-from';
import { answer, type Endpoints } from './endpoint';
import { fileText } from './file-text';

/** What skills are sorted by, in the order in which people see them. */
export const SKILL_CATEGORIES = [
  { id: 'development', name: 'Development' },
  { id: 'review', name: 'Review' },
  { id: 'testing', name: 'Testing' },
  { id: 'design', name: 'Design' },
  { id: 'data', name: 'Data' },
  { id: 'operations', name: 'Operations' },
  { id: 'writing', name: 'Writing' },
] as const;

/** What a save accepts, and so what an import is cut to. */
export const SKILL_LIMITS = { name: 120, description: 2000, tags: 20, tag: 40, files: 200, text: 4 * 1024 * 1024 };
export const TOO_MANY_FILES = `A skill can have at most ${SKILL_LIMITS.files} files.`;
export const TOO_MUCH_TEXT = 'The files of a skill can hold 4 MB of text at most.';

function readFiles(files: SkillFile[], context: z.RefinementCtx): SkillFile[] {
  const refuse = (message: string) => {
    context.addIssue({ code: 'custom', message });
    return z.NEVER;
  };
  const byPath = new Map<string, SkillFile>();
  for (const { path: raw, content } of files) {
    try {
      const path = normalizeSkillPath(raw);
      if (byPath.has(path)) return refuse(`There are two files at ${path}.`);
      byPath.set(path, { path, content });
    } catch (error) {
      return refuse((error as Error).message);
    }
  }
  if (!byPath.has(SKILL_ENTRY_FILE)) return refuse(`A skill needs a ${SKILL_ENTRY_FILE}, which agents read first.`);
  if (files.reduce((sum, { content }) => sum + content.length, 0) > SKILL_LIMITS.text) return refuse(TOO_MUCH_TEXT);
  return sortSkillFiles([...byPath.values()]);
}

const skillDetails = z.object({
  name: z
    .string()
    .trim()
    .min(1, 'The skill needs a name.')
    .max(SKILL_LIMITS.name, `The name can have at most ${SKILL_LIMITS.name} characters.`),
  description: z
    .string()
    .trim()
    .max(SKILL_LIMITS.description, `The description can have at most ${SKILL_LIMITS.description} characters.`)
    .default(''),
  visibility: z.enum(['private', 'workspace', 'public']),
  categoryId: z
    .string()
    .refine((wanted) => SKILL_CATEGORIES.some(({ id }) => id === wanted), 'That category doesn’t exist.')
    .nullish(),
  tags: z
    .array(z.string().trim().min(1).max(SKILL_LIMITS.tag, `A tag can have at most ${SKILL_LIMITS.tag} characters.`))
    .max(SKILL_LIMITS.tags, `A skill can have at most ${SKILL_LIMITS.tags} tags.`)
    .default([]),
});
export type SkillDetails = z.output<typeof skillDetails>;

const skillInput = skillDetails.extend({
  files: z
    .array(z.object({ path: z.string(), content: fileText }))
    .max(SKILL_LIMITS.files, TOO_MANY_FILES)
    .transform(readFiles),
});
export type SkillInput = z.output<typeof skillInput>;

const inOrg = z.object({ org: z.string().nullish() });
const filter = inOrg
  .extend({ q: z.string(), mine: z.string(), categoryId: z.string(), publisherId: z.string() })
  .partial();
const address = z.string().max(2000, 'That address is too long.');
const preview = answer<{ preview: SkillImportPreview }>();
/** For an agent's skills this server takes the workspace from the room. */
const ofAgent = { query: inOrg, answer: answer<{ skills: AttachedSkill[] }>() };
const skill = answer<{ skill: Skill }>();

export const skillEndpoints = {
  'GET /skills': { query: filter, answer: answer<{ skills: Skill[] }>() },
  'GET /skills/catalog': { query: inOrg, answer: answer<{ catalog: SkillCatalog }>() },
  'POST /skills': { query: inOrg, body: skillInput, answer: skill },
  'GET /skills/:id': { query: inOrg, answer: skill },
  'PATCH /skills/:id': { query: inOrg, body: skillInput.extend(editedFrom), answer: skill },
  'DELETE /skills/:id': { query: inOrg },

  'POST /skills/import/github': { body: inOrg.extend({ url: address, path: address.optional() }), answer: preview },
  'POST /skills/import/upload': { body: inOrg.extend({ filename: z.string(), data: fileText }), answer: preview },
  'POST /skills/import/commit': { body: skillDetails.extend({ ...inOrg.shape, previewId: z.string() }), answer: skill },

  'GET /rooms/:id/agents/:agentId/skills': ofAgent,
  'POST /rooms/:id/agents/:agentId/skills': { ...ofAgent, body: inOrg.extend({ skillId: z.string() }) },
  // To the revision that was on screen.
  'POST /rooms/:id/agents/:agentId/skills/:skillId/pin': {
    ...ofAgent,
    body: inOrg.extend({ revision: z.number().optional() }),
  },
  'DELETE /rooms/:id/agents/:agentId/skills/:skillId': { ...ofAgent, body: inOrg },
} satisfies Endpoints;
