import type { OutsideDocument } from '../../../common/api/memory';
import type { ServerContext } from '../../core/app';
import { conflict } from '../../core/failure';
import { transaction } from '../../core/transaction';
import type { MemoryRow } from '../memory';
import { requireRepoKey } from '../repos';
import { keepFact } from './keep-fact';
import { readsLikeOrders } from './orders';

/** What another tool brings with the workspace's service token. */
export const addDocument = (ctx: ServerContext, orgId: string, document: OutsideDocument): MemoryRow =>
  transaction(ctx, () => {
    const { title, content, kind, repoUrl } = document;
    const repoKey = repoUrl ? requireRepoKey(ctx.db, orgId, null, repoUrl) : null;
    const isActive = document.status === 'active' && !readsLikeOrders(`${title}\n${content}`);
    const kept = keepFact(
      ctx,
      {
        orgId,
        tag: repoKey ? `repo:${repoKey}` : 'shared',
        status: isActive ? 'active' : 'proposed',
        source: 'connector',
        author: { name: 'Service token' },
        title,
        content,
        kind,
        repoKey,
      },
      { reads: ['shared'] },
    );
    if (!kept) throw conflict('The team had that forgotten, so it isn’t added again.');
    return kept.row;
  });
