/*
 * Takes uploads into a room, lists the files that an agent published and sends out both kinds. The
 * JSON routes go through the shared endpoint definitions, while the two downloads are registered
 * directly because they send bytes. Access is checked before a file is looked up. A route that
 * needs another caching rule sets the header before `sendFile`, which otherwise lets the browser
 * keep the answer for a year.
 */
import { uploadEndpoints } from '../../common/api/uploads';
import type { App, ServerContext } from '../core/app';
import { notFound } from '../core/failure';
import { serve } from '../core/serve';
import { taggedJson } from '../core/tagged-json';
import { requireRoomRole, requireWritable, roomAccess } from '../rooms/room';
import { seatOf } from '../rooms/seat';
import { artifactAt, artifactsOf, artifactVersion, nameOf } from './artifacts';
import { readStoredFile, sendFile } from './file-store';
import { saveUpload, uploadIn, uploadSharers } from './uploads';

export function uploadRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;

  serve(api, uploadEndpoints, {
    'POST /rooms/:id/uploads': async ({ person, params, body }) => {
      // Whoever may post in the room's spaces may also show a file there.
      requireWritable(requireRoomRole(db, person, params.id, 'read'));
      return { attachment: await saveUpload(ctx, person.id, params.id, body) };
    },
    'GET /rooms/:id/agents/:agentId/artifacts': ({ person, params }) => {
      requireRoomRole(db, person, params.id, 'read');
      return taggedJson({
        artifacts: artifactsOf(db, seatOf(db, params.id, params.agentId).id).map(({ path, size }) => ({
          path,
          name: nameOf(path),
          sizeBytes: size,
        })),
      });
    },
  });

  api.get<{ Params: { id: string; fileId: string } }>(
    '/rooms/:id/uploads/:fileId',
    async ({ person, params }, reply) => {
      if (!roomAccess(db, person, params.id)) {
        // Somebody without access to the room still gets the file if at least one sharer vouches
        // for this person and this very file.
        if (!uploadSharers(ctx).some((shares) => shares(person, params.id, params.fileId))) {
          throw notFound('That file is gone, or it isn’t shared with you.');
        }
        // The sharing can end at any time.
        reply.header('Cache-Control', 'no-store');
      }
      const upload = uploadIn(db, params.id, params.fileId);
      return sendFile(reply, upload, await readStoredFile(ctx, params.id, upload.id));
    },
  );
  api.get<{ Params: { id: string; agentId: string }; Querystring: { path?: string; v?: string } }>(
    '/rooms/:id/agents/:agentId/artifacts/download',
    async ({ person, params, query }, reply) => {
      requireRoomRole(db, person, params.id, 'read');
      const { path = '', v: version } = query;
      const agentId = seatOf(db, params.id, params.agentId).id;
      // A version is the start of a hash: links in replies carry 12 characters of it and get the
      // file as that run left it. Without one, or with an empty `v`, the current state is sent.
      const artifact = version ? artifactVersion(db, agentId, path, version) : artifactAt(db, agentId, path);
      if (!artifact) {
        throw notFound(version ? 'That state of the file is gone.' : 'The agent hasn’t published a file of that name.');
      }
      // Without a version the same address gives the file's next state.
      if (!version) reply.header('Cache-Control', 'private, no-cache');
      // Name and type come from the stored row, not from the query.
      const about = { name: nameOf(artifact.path), mime: artifact.mime };
      return sendFile(reply, about, await readStoredFile(ctx, params.id, artifact.file_id));
    },
  );
}
