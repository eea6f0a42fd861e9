import { z } from 'zod';
import { normalizeSkillPath, SKILL_ENTRY_FILE, sortSkillFiles } from '../skill-files';
import type { AttachedSkill, Skill, SkillFile, SkillPublisher } from '../skills';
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

const MAX_TEXT = 4 * 1024 * 1024;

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
  if (files.reduce((sum, { content }) => sum + content.length, 0) > MAX_TEXT) {
    return refuse('The files of a skill can hold 4 MB of text at most.');
  }
  return sortSkillFiles([...byPath.values()]);
}

const skillInput = z.object({
  name: z.string().trim().min(1, 'The skill needs a name.').max(120, 'The name can have at most 120 characters.'),
  description: z.string().trim().max(2000, 'The description can have at most 2000 characters.').default(''),
  visibility: z.enum(['private', 'workspace', 'public']),
  categoryId: z
    .enum(
      SKILL_CATEGORIES.map(({ id }) => id),
      'That category doesn’t exist.',
    )
    .nullish(),
  tags: z.array(z.string().trim().min(1).max(40)).max(20, 'A skill can have at most 20 tags.').default([]),
  files: z
    .array(z.object({ path: z.string(), content: fileText }))
    .max(200)
    .transform(readFiles),
});
export type SkillInput = z.output<typeof skillInput>;

export interface SkillCatalog {
  categories: readonly { id: string; name: string }[];
  publishers: SkillPublisher[];
}

const inOrg = z.object({ org: z.string().nullish() });
/** This server narrows nothing down yet: it answers every skill of the workspace. */
const filter = inOrg
  .extend({ q: z.string(), mine: z.string(), categoryId: z.string(), publisherId: z.string() })
  .partial();
/** For an agent's skills this server takes the workspace from the room. */
const ofAgent = { query: inOrg, answer: answer<{ skills: AttachedSkill[] }>() };
const skill = answer<{ skill: Skill }>();

export const skillEndpoints = {
  'GET /skills': { query: filter, answer: answer<{ skills: Skill[] }>() },
  'GET /skills/catalog': { answer: answer<{ catalog: SkillCatalog }>() },
  'POST /skills': { query: inOrg, body: skillInput, answer: skill },
  'GET /skills/:id': { query: inOrg, answer: skill },
  'PATCH /skills/:id': { query: inOrg, body: skillInput, answer: skill },
  'DELETE /skills/:id': { query: inOrg },

  'GET /rooms/:id/agents/:agentId/skills': ofAgent,
  'POST /rooms/:id/agents/:agentId/skills': { ...ofAgent, body: inOrg.extend({ skillId: z.string() }) },
  'POST /rooms/:id/agents/:agentId/skills/:skillId/pin': { ...ofAgent, body: inOrg },
  'DELETE /rooms/:id/agents/:agentId/skills/:skillId': { ...ofAgent, body: inOrg },
} satisfies Endpoints;
