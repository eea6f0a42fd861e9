import { z } from 'zod';
import type { Feature } from '../core/app';
import { notFound } from '../core/failure';
import { afterCommit } from '../core/transaction';
import { requireActive, requireRoomRole } from '../rooms/room';
import { seatOf } from '../rooms/seat';
import { artifactAt, artifactsOf, nameOf } from './artifacts';
import { readStoredFile, removeRoomFiles, sendFile } from './file-store';
import { uploadMigrations } from './schema';
import { keepUpload, uploadIn } from './uploads';

type SeatRequest = { Params: { id: string; agentId: string } };

export const uploads: Feature = {
  name: 'uploads',
  migrations: uploadMigrations,
  register(api, ctx) {
    const { db, events } = ctx;

    api.post(
      '/rooms/:id/uploads',
      {
        schema: {
          params: z.object({ id: z.string() }),
          body: z.object({ name: z.string(), mime: z.string().default(''), data: z.string() }),
        },
      },
      async ({ person, params, body }) => {
        // Whoever may post in the room's spaces may also show a file there.
        requireActive(requireRoomRole(db, person, params.id, 'read'));
        return { attachment: await keepUpload(ctx, person.id, params.id, body) };
      },
    );
    api.get<{ Params: { id: string; fileId: string } }>(
      '/rooms/:id/uploads/:fileId',
      async ({ person, params }, reply) => {
        requireRoomRole(db, person, params.id, 'read');
        const upload = uploadIn(db, params.id, params.fileId);
        return sendFile(reply, upload, await readStoredFile(ctx, params.id, upload.id));
      },
    );

    api.get<SeatRequest>('/rooms/:id/agents/:agentId/artifacts', ({ person, params }) => {
      requireRoomRole(db, person, params.id, 'read');
      return {
        artifacts: artifactsOf(db, seatOf(db, params.id, params.agentId).id).map(({ path, size }) => ({
          path,
          name: nameOf(path),
          sizeBytes: size,
        })),
      };
    });
    api.get<SeatRequest & { Querystring: { path?: string } }>(
      '/rooms/:id/agents/:agentId/artifacts/download',
      async ({ person, params, query }, reply) => {
        requireRoomRole(db, person, params.id, 'read');
        const artifact = artifactAt(db, seatOf(db, params.id, params.agentId).id, query.path ?? '');
        if (!artifact) throw notFound('The agent hasn’t published a file of that name.');
        // The same address gives the file's next state.
        reply.header('Cache-Control', 'private, no-cache');
        const about = { name: nameOf(artifact.path), mime: artifact.mime };
        return sendFile(reply, about, await readStoredFile(ctx, params.id, artifact.file_id));
      },
    );

    events.on('workspace-ending', (orgId) => {
      const rooms = db.prepare<[string], { id: string }>('SELECT id FROM rooms WHERE org_id = ?').all(orgId);
      afterCommit(ctx, () => {
        for (const { id } of rooms) {
          removeRoomFiles(ctx, id).catch((error) => console.error('[server] files', error));
        }
      });
    });
  },
};
