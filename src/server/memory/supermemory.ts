/** The client of Supermemory, for workspaces that have a key of their own. */
import { z } from 'zod';
import type { BrainOptions } from '../../common/memory';
import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { maskSecrets } from '../masking/mask-secrets';
import { fullTag, type Tag } from './tags';

export const supermemoryPatience = perServer(() => ({
  /** A run waits for this one. */
  searchMs: 1500,
  callMs: 15_000,
  /** Between two questions for a document's state, and before the queue goes on after a failure. */
  pollMs: 30_000,
  /** Documents that get done within this time are announced together. */
  announceMs: 3000,
}));

export interface SupermemoryAccount {
  orgId: string;
  key: string;
}

/** Supermemory answered, and so has certainly not done it. */
export class SupermemoryRefusal extends Failure {
  constructor(readonly answered: number) {
    super(
      answered >= 500 ? 502 : 400,
      answered === 401 || answered === 403
        ? 'Supermemory refused that key.'
        : answered === 402
          ? 'That Supermemory account has no credit.'
          : `Supermemory couldn’t take the request (${answered}). Try again later.`,
    );
  }
}

/** The answer of a call below a scope's namespace; null for a 404. */
export async function callSupermemory<T>(
  ctx: ServerContext,
  { orgId, key }: SupermemoryAccount,
  tag: Tag,
  request: { method: string; path: string; body?: object; answer: z.ZodType<T>; waitMs?: number },
): Promise<T | null> {
  const { method, path, body, answer, waitMs = supermemoryPatience(ctx).callMs } = request;
  try {
    const response = await fetch(`${ctx.config.supermemoryApi}/ns/${fullTag(orgId, tag)}${path}`, {
      method,
      headers: { Authorization: `Bearer ${key}`, ...(body && { 'Content-Type': 'application/json' }) },
      body: body && JSON.stringify(body),
      redirect: 'error',
      signal: AbortSignal.timeout(waitMs),
    });
    const text = await response.text();
    if (response.status === 404) return null;
    if (!response.ok) throw new SupermemoryRefusal(response.status);
    return answer.parse(text ? JSON.parse(text) : {});
  } catch (error) {
    throw error instanceof Failure ? error : new Failure(502, 'Supermemory didn’t answer.');
  }
}

const metadata = z.object({ memoryId: z.string().optional().catch(undefined) }).nullish();
const searchAnswer = z.object({
  results: z.array(
    z.object({
      id: z.string(),
      memory: z.string().nullish(),
      chunk: z.string().nullish(),
      similarity: z.number(),
      metadata,
      included: z.object({ document: z.object({ title: z.string().nullish(), metadata }).nullish() }).nullish(),
    }),
  ),
});

export interface OutsideHit {
  id: string;
  tag: Tag;
  similarity: number;
  /** Set when it is the copy of one of ours. */
  memoryId?: string;
  title?: string;
  text: string;
}

const MAX_QUERY = 2000;

export async function searchSupermemory(
  ctx: ServerContext,
  account: SupermemoryAccount,
  tag: Tag,
  text: string,
  { searchLimit: limit, searchThreshold: threshold, rerank }: BrainOptions,
  waitMs?: number,
): Promise<OutsideHit[]> {
  const query = maskSecrets(text).slice(0, MAX_QUERY);
  const body = {
    query,
    searchMode: 'hybrid',
    limit,
    threshold,
    rerank: rerank ? 'order' : 'none',
    include: { documents: true },
  };
  const found = await callSupermemory(ctx, account, tag, {
    method: 'POST',
    path: '/search',
    body,
    answer: searchAnswer,
    waitMs,
  });
  return (found?.results ?? []).slice(0, limit).map(({ id, memory, chunk, similarity, metadata, included }) => ({
    id,
    tag,
    similarity,
    memoryId: metadata?.memoryId ?? included?.document?.metadata?.memoryId,
    title: maskSecrets(included?.document?.title ?? '') || undefined,
    text: maskSecrets(memory || chunk || ''),
  }));
}
