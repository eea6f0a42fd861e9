/** Folders of instructions that agents read. */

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
  /** Agents that have it attached. */
  installCount: number;
  fileCount: number;
  updatedAt: number;
  publisher: SkillPublisher | null;
  sourceProvider: string | null;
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
