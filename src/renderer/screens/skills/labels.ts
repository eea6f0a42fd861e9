import { formatBytes } from '../../lib/format-bytes';

/** In whole kilobytes, and also for an empty file. */
export const fileSize = (bytes: number) => formatBytes(bytes, (kb) => String(Math.round(kb))) || '0 B';

/** An address among the skill pages, which carries the workspace unless that is the personal one. */
export const skillsHref = (org: string, page?: string) =>
  `/skills${page ? `/${encodeURIComponent(page)}` : ''}${org === 'personal' ? '' : `?org=${encodeURIComponent(org)}`}`;
