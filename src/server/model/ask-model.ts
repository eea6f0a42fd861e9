import type { ServerContext } from '../core/app';
import type { ModelProvider } from '../core/config';
import { Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { recordUsage, type Turn } from '../keys/usage';
import { maskSecrets } from '../masking/mask-secrets';
import { type Conversation, VENDORS } from './vendors';

export interface ModelQuestion extends Conversation {
  /** Whose tokens it takes, and for what. */
  countFor?: Pick<Turn, 'orgId' | 'personId' | 'surface'>;
  /** Without it, the one of `modelProvider`. */
  provider?: ModelProvider;
  signal?: AbortSignal;
  /** Gets each next piece of the answer as it comes. */
  onText?(piece: string): void;
}

export interface ModelAnswer {
  text: string;
  provider: ModelProvider;
  model: string;
  inputTokens: number;
  outputTokens: number;
}

/** How long a model may go without a word. */
export const modelPatience = perServer(() => ({ silentMs: 30_000 }));

/** The vendor whose key this server has, Anthropic first; null without any. */
export const modelProvider = ({ config: { models } }: ServerContext): ModelProvider | null =>
  models.anthropic ? 'anthropic' : models.openai ? 'openai' : null;

/** Never 401 or 429, which the app takes for its own sign-in and plan. */
const trouble = (sentence: string) => new Failure(502, sentence);

/** A vendor's own words may quote the key, so only its status counts. */
function refusal(vendor: string, status: number): Failure {
  if (status === 401 || status === 403) return trouble(`${vendor} refused this server’s key. Tell whoever runs it.`);
  if (status === 404) return trouble(`${vendor} doesn’t know the model that this server asks for.`);
  if (status === 429 || status >= 500) return trouble(`${vendor} is busy or out of quota. Try again later.`);
  return trouble(`${vendor} refused the request (${status}).`);
}

/** The `data` of each server-sent event. */
async function* eventData(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const chunk of body) {
    const lines = (rest + decoder.decode(chunk, { stream: true })).split('\n');
    rest = lines.pop()!;
    for (const line of lines) if (line.startsWith('data:')) yield line.slice('data:'.length).trim();
  }
}

/**
 * Has the server's own model answer, with secrets masked in all that is sent. Fails with a sentence for people, or
 * with the signal's reason when it is aborted.
 */
export async function askModel(ctx: ServerContext, question: ModelQuestion): Promise<ModelAnswer> {
  const answer = await streamed(ctx, question);
  const turn = { ...answer, modelId: answer.model, backend: answer.provider, costCents: 0 };
  if (question.countFor) recordUsage(ctx.db, { ...turn, ...question.countFor });
  return answer;
}

async function streamed(ctx: ServerContext, question: ModelQuestion): Promise<ModelAnswer> {
  const { provider = modelProvider(ctx), signal, onText, system, messages } = question;
  const account = provider && ctx.config.models[provider];
  if (!provider || !account) throw trouble('This server has no key for a model.');
  const vendor = VENDORS[provider];
  const masked: Conversation = {
    ...question,
    system: maskSecrets(system),
    messages: messages.map(({ role, content }) => ({ role, content: maskSecrets(content) })),
  };
  const answer: ModelAnswer = { text: '', provider, model: account.model, inputTokens: 0, outputTokens: 0 };
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(), modelPatience(ctx).silentMs);
  try {
    const response = await fetch(account.api + vendor.path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...vendor.headers(account.key) },
      body: JSON.stringify({ model: account.model, stream: true, ...vendor.body(masked) }),
      redirect: 'error',
      signal: AbortSignal.any([silence.signal, ...(signal ? [signal] : [])]),
    });
    if (!response.ok || !response.body) {
      await response.body?.cancel();
      throw refusal(vendor.name, response.status);
    }
    for await (const data of eventData(response.body)) {
      const { text, inputTokens, outputTokens, end } = vendor.read(data);
      signal?.throwIfAborted();
      answer.inputTokens = inputTokens ?? answer.inputTokens;
      answer.outputTokens = outputTokens ?? answer.outputTokens;
      if (end === 'failed') break;
      if (end === 'done') return answer;
      if (!text) continue;
      timer.refresh();
      answer.text += text;
      onText?.(text);
    }
    throw trouble(`${vendor.name} broke off its answer. Try again.`);
  } catch (error) {
    signal?.throwIfAborted();
    if (error instanceof Failure) throw error;
    throw trouble(`${vendor.name} ${silence.signal.aborted ? 'didn’t answer in time' : 'couldn’t be reached'}.`);
  } finally {
    clearTimeout(timer);
  }
}
