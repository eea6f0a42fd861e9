import { platformConfig } from '../../api/platform';
import {
  fetchAutomationRunArtifactBlob,
  fetchIssueArtifactBlob,
  fetchRoomAgentArtifactBlob,
} from '../../api/room-files';
import { decodeId } from '../../lib/decode-id';
import { parseUrl } from '../../lib/parse-url';

export interface RoomUpload {
  roomId: string;
  fileId: string;
}

const UPLOAD = /^\/api\/rooms\/([^/]+)\/uploads\/([^/?#]+)\/?$/i;

/** The path of a web address, whatever its origin; any other text stands for itself. */
function pathOf(source: string): string {
  return /^http/i.test(source) ? (parseUrl(source)?.pathname ?? '') : source;
}

export function parseRoomUpload(source: string): RoomUpload | null {
  const [, room, file] = UPLOAD.exec(pathOf(source)) ?? [];
  const roomId = decodeId(room);
  const fileId = decodeId(file);
  return roomId && fileId ? { roomId, fileId } : null;
}

/** The files that agents and runs make, each with the call that downloads it. */
const ARTIFACTS: {
  path: RegExp;
  load: (ids: [string, string], query: URLSearchParams) => (() => Promise<Blob>) | null;
}[] = [
  {
    path: /^\/api\/rooms\/([^/]+)\/agents\/([^/]+)\/artifacts\/download\/?$/i,
    load([roomId, agentId], query) {
      const file = query.get('path');
      return file ? () => fetchRoomAgentArtifactBlob(roomId, agentId, file, query.get('v') ?? undefined) : null;
    },
  },
  {
    path: /^\/api\/automations\/runs\/([^/]+)\/artifacts\/([^/]+)\/?$/i,
    load:
      ([runId, artifactId]) =>
      () =>
        fetchAutomationRunArtifactBlob(runId, artifactId),
  },
  {
    path: /^\/api\/issues\/([^/]+)\/artifacts\/([^/]+)\/?$/i,
    load:
      ([issueId, artifactId]) =>
      () =>
        fetchIssueArtifactBlob(issueId, artifactId),
  },
];

/** The download of a file that only signed-in members may fetch; nothing for any other address. */
export function parseAuthedArtifact(source: string): (() => Promise<Blob>) | null {
  const url = parseUrl(source, 'http://page');
  if (!url) return null;
  for (const { path, load } of ARTIFACTS) {
    const found = path.exec(url.pathname);
    if (!found) continue;
    const first = decodeId(found[1]);
    const second = decodeId(found[2]);
    return first && second ? load([first, second], url.searchParams) : null;
  }
  return null;
}

/** The name of the agent's file that an address leads to, where it tells one. */
export function artifactNameIn(source: string): string | undefined {
  const path = parseUrl(source, 'http://page')?.searchParams.get('path');
  return path ? artifactFileName(path) : undefined;
}

/** A file that an agent names in its reply before it can be fetched. */
export const isArtifactPath = (source: string): boolean =>
  /^(\/opt\/cursor\/artifacts\/|(\.\/)?artifacts\/)/.test(source.trim());

export const artifactFileName = (path: string): string => path.split('/').at(-1)?.slice(0, 200) || 'artifact';

/** The other site that an address leads to; undefined for files of ours and for what the address itself holds. */
export function otherSiteOf(source: string): string | undefined {
  const url = parseUrl(source, location.href);
  if (!url || !/^(?:https?|ftp):$/.test(url.protocol)) return undefined;
  const own = [location.href, platformConfig.socketUrl, platformConfig.publicWebOrigin()];
  return own.some((address) => parseUrl(address)?.origin === url.origin) ? undefined : url.host;
}

/** The address itself when it opens without signing in. Whatever lies under the server's API doesn't. */
export function directFileUrl(address: string | null | undefined): string | undefined {
  const url = address && /^https?:/i.test(address) ? parseUrl(address) : null;
  if (!url || parseRoomUpload(url.href) || parseAuthedArtifact(url.href)) return undefined;
  const own = url.origin === parseUrl(platformConfig.socketUrl)?.origin;
  return own && url.pathname.startsWith('/api/') ? undefined : address!;
}
