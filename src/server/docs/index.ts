import { roomTools } from '../agent-tools/tools';
import type { Feature } from '../core/app';
import { uploadSharers } from '../uploads/uploads';
import { docsNaming } from './doc';
import { docPageRoutes } from './page/routes';
import { docRights } from './rights';
import { docRoutes } from './routes';
import { docAdditions, docMigrations } from './schema';
import { docTools } from './tools';

export const docs: Feature = {
  name: 'docs',
  migrations: docMigrations,
  additions: docAdditions,
  register(api, ctx, site) {
    const { db } = ctx;
    docRoutes(api, ctx);
    docPageRoutes(site, ctx);
    roomTools(ctx).push(docTools(ctx));
    uploadSharers(ctx).push((person, roomId, fileId) => docsNaming(db, roomId, fileId).some(docRights(db, person)));
  },
};
