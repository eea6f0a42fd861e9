import { applyChanges, LIST_CHANGES, type ListChanges } from '../../common/list-changes';
import { REQUEST_ID } from '../../common/request-id';
import type { ApiErrorBody } from '../../common/workspaces';
import { NoAnswer, noteServer } from '../lib/no-answer';
import { apiUrl } from './platform';
import { requestIdFor } from './request-ids';
import { authHeaders } from './token';

/** The detail of the window's event "plove-limit". */
export interface PlanLimitDetail {
  status: number;
  code?: string;
  message: string;
}

export const PLAN_LIMIT_EVENT = 'plove-limit';
/** A request was answered with 401: the sign-in may have ended on the server. */
export const UNAUTHORIZED_EVENT = 'nuvra:unauthorized';

/** Raises the window's notice when an answer was refused for a plan or rate limit. */
function announceLimit(status: number, body: Partial<ApiErrorBody>): void {
  if (status !== 402 && status !== 429 && body.code !== 'plan_limit' && body.code !== 'rate_limit') return;
  const detail: PlanLimitDetail = {
    status,
    code: body.code,
    message: body.error || (status === 429 ? 'Too many requests' : 'Plan limit reached'),
  };
  window.dispatchEvent(new CustomEvent(PLAN_LIMIT_EVENT, { detail }));
}

async function readErrorBody(answer: Response): Promise<Partial<ApiErrorBody>> {
  try {
    const body = await answer.json();
    if (!body || typeof body !== 'object') return {};
    return typeof body.error === 'string' ? body : { ...body, error: undefined };
  } catch {
    return {};
  }
}

export interface ApiRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Sent as JSON; absent means no body. */
  body?: unknown;
  /** The error text when the server gives none. */
  fallback?: string;
  /**
   * How a failure is told. "notice" (the default) also raises the window's plan-limit notice, "quiet" doesn't,
   * "fixed" says the fallback whatever the server says, unless it serves nobody.
   */
  failure?: 'notice' | 'quiet' | 'fixed';
  /**
   * Makes something out of what a person wrote: there is only one of it, also when they have to try again after a lost
   * line. What may rightly be done a second time names what is there before it: after that, the same is meant anew.
   */
  once?: true | { after: string | undefined };
  /** For what is sent again by itself: the server carries out once what comes under the same one. */
  requestId?: string;
  /** Announces JSON although there is no body. */
  json?: boolean;
  headers?: Record<string, string>;
  /** Asks with the ETag of the last answer to this path. */
  revalidate?: boolean;
  signal?: AbortSignal;
  /** How long the answer may take to begin. */
  timeoutMs?: number;
  /** Parses a successful response, where `json()` won't do. */
  read?: (response: Response) => Promise<unknown>;
}

/** The server answered, and said no. Other errors mean that it wasn't reached or its answer couldn't be read. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly code?: string,
    readonly about?: string,
  ) {
    super(message);
  }
}

/** How long an answer that has begun may take on a slow line. */
const BODY_MS = 60_000;

/** Gives up a request on which nothing happens. */
function createDeadline(timeoutMs: number | undefined, signal: AbortSignal | undefined) {
  if (!timeoutMs) return { signal, onAnswer: () => {} };
  const controller = new AbortController();
  const giveUpAfter = (ms: number) => setTimeout(() => controller.abort(new NoAnswer()), ms);
  const timer = giveUpAfter(timeoutMs);
  return {
    signal: signal ? AbortSignal.any([signal, controller.signal]) : controller.signal,
    onAnswer() {
      clearTimeout(timer);
      giveUpAfter(BODY_MS);
    },
  };
}

/** Characters. */
const MAX_TEXT_BODY = 100_000;

/** The browser gives the host a copy of each text that is sent, which holds the page for seconds when it is a file. */
function jsonBody(value: unknown): string | Blob {
  const json = JSON.stringify(value);
  return json.length > MAX_TEXT_BODY ? new Blob([json]) : json;
}

/** Sends a request and answers a successful response; a failed one throws a sentence for people. */
export async function apiFetch(path: string, request: ApiRequest = {}): Promise<Response> {
  const { method = 'GET', body, fallback = 'Request failed', failure = 'notice', json, headers } = request;
  const { signal, onAnswer } = createDeadline(request.timeoutMs, request.signal);
  const answer = await fetch(apiUrl(path), {
    method,
    headers: {
      ...((json || body !== undefined) && { 'Content-Type': 'application/json' }),
      // The browser itself sends a change a second time when a connection that it has used before breaks off.
      ...(method !== 'GET' && { [REQUEST_ID]: request.requestId ?? crypto.randomUUID() }),
      ...(headers ?? (await authHeaders())),
    },
    body: body === undefined ? undefined : jsonBody(body),
    ...(signal && { signal }),
  });
  onAnswer();
  noteServer(false);
  if (answer.ok) return answer;
  if (answer.status === 401) window.dispatchEvent(new Event(UNAUTHORIZED_EVENT));
  if (failure === 'fixed' && answer.status !== 503) throw new Refusal(fallback, answer.status);
  const refusal = await readErrorBody(answer);
  if (failure === 'notice') announceLimit(answer.status, refusal);
  throw new Refusal(refusal.error || fallback, answer.status, refusal.code, refusal.about);
}

/** Some proxies end a long answer in the middle as if it were whole. It counts as lost, as with a broken line. */
function asLost(error: unknown): never {
  throw (error as Error).name === 'SyntaxError' ? new TypeError('Failed to fetch', { cause: error }) : error;
}

const readJson = (response: Response, request?: ApiRequest) =>
  (request?.read?.(response) ?? response.json()).catch(asLost);

/** The parsed answer; nothing for an answer without content. */
export async function apiJson<T>(path: string, request?: ApiRequest): Promise<T> {
  if (request?.revalidate) return (await apiRevalidated(path, request)) as T;
  const asking = request?.once && requestIdFor(path, [request.body, request.once]);
  const answer = await apiFetch(path, asking ? { ...request, requestId: asking.id } : request);
  const data = answer.status === 204 ? undefined : await readJson(answer, request);
  asking?.onMade();
  return data as T;
}

/** "?a=1&b=2" of the values that are set, or nothing. */
export function query(values: Record<string, string | number | boolean | null | undefined>, sendEmpty = false): string {
  const set = Object.entries(values).filter(
    ([, value]) => value !== undefined && value !== null && (sendEmpty || value !== ''),
  );
  return set.length === 0 ? '' : `?${new URLSearchParams(set.map(([key, value]) => [key, String(value)]))}`;
}

/**
 * The query of calls that name a team workspace and leave the personal one out.
 * @public
 */
export function workspaceQs(orgId?: string | null): string {
  return query(workspaceQuery(orgId));
}

/** The same for a request of a table. */
export const workspaceQuery = (orgId?: string | null) => ({ orgId: orgId === 'personal' ? undefined : orgId });

export const segment = encodeURIComponent;

/** Every swarm, run and transcript that was ever opened would else stay in memory. The least recently used go first. */
const MAX_TAGGED = 40;
const tagged = new Map<string, { etag: string; data: unknown }>();

function cacheTagged(path: string, entry: { etag: string; data: unknown }): void {
  tagged.delete(path);
  tagged.set(path, entry);
  if (tagged.size > MAX_TAGGED) tagged.delete(tagged.keys().next().value!);
}

/** Of a list by itself, or of one that stands in a record. */
function withChanges(held: unknown, changes: ListChanges): unknown {
  if (Array.isArray(held)) return applyChanges(held, changes as ListChanges<{ id: string }>);
  const [name, list] = Object.entries(held as object).find(([, value]) => Array.isArray(value))!;
  return { ...(held as object), [name]: withChanges(list, changes) };
}

/** For polls: an answer that hasn't changed isn't sent again, and is the very same object as before. */
async function apiRevalidated(path: string, request: ApiRequest): Promise<unknown> {
  const held = tagged.get(path);
  const headers = { ...(await authHeaders()), 'If-None-Match': `${held ? `${held.etag}, ` : ''}"${LIST_CHANGES}"` };
  try {
    const answer = await apiFetch(path, { ...request, headers });
    const isPart = answer.status === 226 && held;
    const etag = answer.headers.get('ETag');
    const data = isPart
      ? withChanges(held.data, (await readJson(answer)) as ListChanges)
      : await readJson(answer, request);
    if (etag) cacheTagged(path, { etag, data });
    return data;
  } catch (error) {
    if (!held || !(error instanceof Refusal) || error.status !== 304) throw error;
    cacheTagged(path, held);
    return held.data;
  }
}
