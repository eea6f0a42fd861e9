import type { Feature } from '../core/app';
import { notFound } from '../core/failure';

/** Pictures of people and workspaces, read by anyone who knows the address. */
export const pictures: Feature = {
  name: 'pictures',
  migrations: [
    `CREATE TABLE pictures (
       id TEXT PRIMARY KEY,
       jpeg BLOB NOT NULL
     ) STRICT;`,
  ],
  register(_api, { db }, site) {
    const read = db.prepare<[string], { jpeg: Buffer }>('SELECT jpeg FROM pictures WHERE id = ?');
    site.get<{ Params: { id: string } }>('/pictures/:id', (request, reply) => {
      const picture = read.get(request.params.id);
      if (!picture) throw notFound();
      return reply
        .type('image/jpeg')
        .headers({
          // A changed picture has a new address.
          'Cache-Control': 'private, max-age=31536000, immutable',
          'Cross-Origin-Resource-Policy': 'cross-origin',
          'X-Content-Type-Options': 'nosniff',
        })
        .send(picture.jpeg);
    });
  },
};
