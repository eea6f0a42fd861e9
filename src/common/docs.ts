export const DOC_VISIBILITIES = ['room', 'private', 'workspace', 'public'] as const;
export type DocVisibility = (typeof DOC_VISIBILITIES)[number];

export const DOC_TITLE_MAX = 200;
export const DOC_SUMMARY_MAX = 600;
export const DOC_CONTENT_MAX = 500_000;
export const DOC_SLUG_MAX = 80;

export interface DocText {
  title: string;
  summary: string;
  /** Markdown; empty in lists. */
  content: string;
}

/** A doc as one reader gets it. Who has only its public link gets no room, workspace or automation. */
export interface Doc extends DocText {
  id: string;
  version: number;
  visibility: DocVisibility;
  /** The name of its public link. */
  slug?: string;
  roomId?: string;
  /** Absent for who can’t open that room. */
  roomName?: string;
  /** Absent in a personal workspace. */
  orgId?: string;
  automationId?: string;
  automationName?: string;
  authorLabel?: string;
  updatedAt: number;
  /** Some of it was written by an agent. */
  isByAgent?: boolean;
  /** May change title, summary and content. */
  canEdit: boolean;
  /** May change the sharing and delete it. */
  canManage: boolean;
}

export interface DocVersion extends DocText {
  id: string;
  version: number;
  createdAt: number;
}

/** The visibilities that a doc can have where it is, narrowest first. */
export const visibilitiesOf = ({ roomId, orgId }: Pick<Doc, 'roomId' | 'orgId'>): DocVisibility[] => [
  roomId ? 'room' : 'private',
  ...(orgId ? (['workspace'] as const) : []),
  'public',
];

export const slugifyDocTitle = (title: string): string =>
  title
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, DOC_SLUG_MAX)
    .replace(/-$/, '') || 'doc';

export const docPath = (idOrSlug: string) => `/docs/${encodeURIComponent(idOrSlug)}`;
