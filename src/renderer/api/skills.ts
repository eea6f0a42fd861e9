import type { SkillDetails, SkillInput, skillEndpoints } from '../../common/api/skills';
import type { EditedFrom } from '../../common/fingerprint';
import { client } from './client';

const call = client<typeof skillEndpoints>();

export interface SkillFilter {
  org?: string | null;
  q?: string;
  mine?: boolean;
  categoryId?: string;
  publisherId?: string;
}

export const fetchSkills = ({ org, q, mine, categoryId, publisherId }: SkillFilter = {}) =>
  call('GET /skills', {
    query: { org, q: q?.trim(), mine: mine ? '1' : undefined, categoryId, publisherId },
    fallback: 'Failed to load skills',
  }).then(({ skills }) => skills);

export const fetchSkillCatalog = async (org?: string) =>
  (await call('GET /skills/catalog', { query: { org }, fallback: 'Failed to load skill categories' })).catalog;

export const fetchSkill = async (id: string, org?: string) =>
  (await call('GET /skills/:id', { params: { id }, query: { org }, fallback: 'Failed to load skill' })).skill;

export const createSkill = async (org: string, body: SkillInput) =>
  (await call('POST /skills', { once: true, query: { org }, body, fallback: 'Failed to create skill' })).skill;

export const updateSkill = async (id: string, org: string, body: SkillInput & { editedFrom?: EditedFrom }) =>
  (await call('PATCH /skills/:id', { params: { id }, query: { org }, body, fallback: 'Failed to save skill' })).skill;

export const deleteSkill = (id: string, org: string) =>
  call('DELETE /skills/:id', { params: { id }, query: { org }, fallback: 'Failed to delete skill' });

export const previewGithubSkillImport = async (body: { url: string; path?: string; org?: string }) =>
  (await call('POST /skills/import/github', { body, fallback: 'Failed to preview that GitHub skill' })).preview;

export const previewUploadedSkillImport = async (body: { filename: string; data: string; org?: string }) =>
  (await call('POST /skills/import/upload', { body, fallback: 'Failed to preview that archive' })).preview;

export const commitSkillImport = async (body: SkillDetails & { previewId: string; org: string }) =>
  (await call('POST /skills/import/commit', { once: true, body, fallback: 'Failed to import skill' })).skill;

export interface AgentSkill {
  roomId: string;
  agentId: string;
  skillId: string;
  org?: string | null;
}

export const fetchAgentSkills = (id: string, agentId: string, org?: string | null) =>
  call('GET /rooms/:id/agents/:agentId/skills', {
    params: { id, agentId },
    query: { org },
    fallback: 'Failed to load attached skills',
  }).then(({ skills }) => skills);

const about = ({ roomId, agentId, skillId, org }: AgentSkill) => ({
  params: { id: roomId, agentId, skillId },
  query: { org },
  body: { org: org || undefined },
});

export const attachSkillToAgent = (target: AgentSkill) =>
  call('POST /rooms/:id/agents/:agentId/skills', {
    ...about(target),
    body: { skillId: target.skillId, org: target.org || undefined },
    fallback: 'Failed to attach skill',
  }).then(({ skills }) => skills);

/** To the revision that the person was shown. */
export const pinSkillTo = (revision: number) => (target: AgentSkill) =>
  call('POST /rooms/:id/agents/:agentId/skills/:skillId/pin', {
    ...about(target),
    body: { ...about(target).body, revision },
    fallback: 'Failed to update the skill pin',
  }).then(({ skills }) => skills);

export const detachSkillFromAgent = (target: AgentSkill) =>
  call('DELETE /rooms/:id/agents/:agentId/skills/:skillId', {
    ...about(target),
    fallback: 'Failed to detach skill',
  }).then(({ skills }) => skills);
