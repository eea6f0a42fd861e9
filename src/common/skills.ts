/** Folders of instructions that agents read. */
import { plainLetters } from './names';

export type SkillVisibility = 'private' | 'workspace' | 'public';

export interface SkillPublisher {
  id: string;
  name: string;
  avatarUrl?: string | null;
  verified?: boolean;
}

export interface SkillFile {
  path: string;
  content: string;
}

export interface Skill {
  id: string;
  name: string;
  description: string;
  visibility: SkillVisibility;
  categoryId?: string;
  category: string;
  tags: string[];
  isMine: boolean;
  isBuiltin: boolean;
  origin: 'builtin' | 'created' | 'imported';
  /** Agents that have it attached, and automations whose instructions name it. */
  installCount: number;
  fileCount: number;
  updatedAt: number;
  publisher: SkillPublisher | null;
  sourceProvider: string | null;
  license?: string;
  sourceName?: string;
  sourceRef?: string;
  sourceCommit?: string;
  sourceUrl?: string;
  createdByLabel?: string;
  canManage: boolean;
  /** Only in the answer about a single skill. */
  files?: SkillFile[];
}

/** A skill of one agent, which reads the pinned revision until somebody moves the pin. */
export interface AttachedSkill {
  skill: Skill;
  pinnedRevision: number;
  latestRevision: number;
}

export interface SkillCatalog {
  categories: readonly { id: string; name: string }[];
  publishers: SkillPublisher[];
}

export interface SkillImportWarning {
  code: 'path' | 'not_text' | 'link' | 'outside' | 'front_matter' | 'more';
  file?: string;
  message: string;
}

/** What an import would bring. Nothing is a skill until it is committed. */
export interface SkillImportPreview {
  id: string;
  name: string;
  description: string;
  categoryId?: string;
  category?: string;
  tags: string[];
  /** Sizes are in bytes. */
  files: { path: string; size: number }[];
  warnings: SkillImportWarning[];
  publisher: SkillPublisher | null;
  provider: 'github' | 'upload';
  license?: string;
  sourceName: string;
  sourceRef?: string;
  sourceUrl?: string;
}

export interface SkillCriteria {
  q?: string;
  categoryId?: string;
  publisherId?: string;
}

/** Whether a skill meets every criterion that isn't empty. */
export function skillMatches(skill: Skill, { q = '', categoryId, publisherId }: SkillCriteria): boolean {
  if (categoryId && skill.categoryId !== categoryId) return false;
  if (publisherId && skill.publisher?.id !== publisherId) return false;
  const wanted = plainLetters(q.trim());
  const texts = [skill.name, skill.description, ...skill.tags, skill.category, skill.publisher?.name, skill.sourceName];
  return texts.some((text) => text && plainLetters(text).includes(wanted));
}
