import type { Doc } from '../../common/docs';
import { isPersonalOrganizationId } from '../../common/workspaces';
import type { Database } from '../core/database';
import { conflict, forbidden, notFound } from '../core/failure';
import { roomAccess, roomById } from '../rooms/room';
import { isManager, roleIn } from '../workspaces/workspace-of';
import { type DocRow, findDoc, versionOf } from './doc';

/** A doc as somebody stands to it who may read it. */
export interface DocAccess {
  doc: DocRow;
  /** They read it only because it is public, so they learn nothing of its place or its older versions. */
  byLink: boolean;
  /** They belong where the doc is. */
  isListed: boolean;
  canEdit: boolean;
  canManage: boolean;
  /** They may open the session that it belongs to, and so learn its name. */
  seesRoom: boolean;
}

/** Null for a reader who isn't signed in. */
type Reader = { id: string } | null;

function memoize<T>(compute: (key: string) => T): (key: string) => T {
  const cache = new Map<string, T>();
  return (key) => {
    if (!cache.has(key)) cache.set(key, compute(key));
    return cache.get(key) as T;
  };
}

/**
 * The one rule of who may do what with a doc; null where it isn't open to the reader. The function caches the reader's
 * roles for a list of thousands, so it must not outlive the request.
 */
export function docRights(db: Database, reader: Reader): (doc: DocRow) => DocAccess | null {
  const inRoom = memoize((roomId) => reader && roomAccess(db, reader, roomId));
  const inWorkspace = memoize((orgId) => reader && roleIn(db, orgId, reader.id));

  /** What a creator leaves behind in a workspace falls to its owner and admins. */
  function keeps({ org_id, creator_id, visibility }: DocRow): boolean {
    const role = inWorkspace(org_id);
    if (!role) return false;
    if (creator_id === reader?.id) return true;
    return visibility !== 'private' && isManager({ role }) && !roleIn(db, org_id, creator_id);
  }

  return (doc) => {
    const room = doc.room_id ? inRoom(doc.room_id) : null;
    const isMember = inWorkspace(doc.org_id) !== null;
    const canManage = doc.room_id ? room !== null && room.role !== 'viewer' : keeps(doc);
    const byLink = !(canManage || room || (isMember && doc.visibility === 'workspace'));
    if (byLink && doc.visibility !== 'public') return null;
    const isListed = !byLink || (isMember && !doc.room_id);
    const canEdit = canManage && room?.room.status !== 'archived';
    return { doc, byLink, isListed, canManage, canEdit, seesRoom: room !== null };
  };
}

export function docAccess(db: Database, reader: Reader, idOrSlug: string): DocAccess | null {
  const doc = findDoc(db, idOrSlug);
  return doc ? docRights(db, reader)(doc) : null;
}

/** One that doesn't exist and one that isn't shared are refused alike. */
export function readableDoc(db: Database, reader: Reader, idOrSlug: string, sentence = 'Doc not found'): DocAccess {
  const access = docAccess(db, reader, idOrSlug);
  if (!access) throw notFound(sentence, 'doc_not_found');
  return access;
}

export function requireManage(access: DocAccess): DocAccess {
  if (access.canManage) return access;
  if (access.byLink) throw forbidden('You can only read this doc. Ask whoever shared it to change it.');
  const who = access.doc.room_id ? 'the room’s owner or editors' : 'its creator';
  throw forbidden(`Only ${who} can change this doc. Ask them to do it.`);
}

export function requireEdit(access: DocAccess): DocAccess {
  if (requireManage(access).canEdit) return access;
  throw conflict('The session of this doc is archived, so it can only be read. Copy the text into a new doc.');
}

/** Makes docs into what the API gives their reader, without content. */
export function docRecords(db: Database): (access: DocAccess) => Doc {
  const roomName = memoize((id) => roomById(db, id)?.name);
  return ({ doc, byLink, canEdit, canManage, seesRoom }) => {
    const place = byLink ? undefined : doc;
    return {
      id: doc.id,
      title: doc.title,
      summary: doc.summary,
      content: '',
      version: doc.version,
      visibility: doc.visibility,
      slug: doc.slug ?? undefined,
      roomId: place?.room_id ?? undefined,
      roomName: seesRoom && place?.room_id ? roomName(place.room_id) : undefined,
      orgId: !place || isPersonalOrganizationId(place.org_id) ? undefined : place.org_id,
      automationId: place?.automation_id ?? undefined,
      automationName: place?.automation_name ?? undefined,
      authorLabel: doc.author_label || undefined,
      updatedAt: doc.updated_at,
      canEdit,
      canManage,
    };
  };
}

export const docRecord = (db: Database, access: DocAccess): Doc => ({
  ...docRecords(db)(access),
  ...(access.doc.is_by_agent === 1 && { isByAgent: true }),
  content: versionOf(db, access.doc).content,
});
