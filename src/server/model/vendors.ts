import { z } from 'zod';
import type { ModelProvider } from '../core/config';

export interface Conversation {
  system: string;
  /** It ends with one of the user's. */
  messages: { role: 'user' | 'assistant'; content: string }[];
  maxTokens?: number;
}

/** What one event of a vendor's stream brings. */
interface StreamEvent {
  text?: string | null;
  inputTokens?: number;
  outputTokens?: number;
  end?: 'done' | 'failed';
}

interface Vendor {
  name: string;
  path: string;
  headers(key: string): Record<string, string>;
  body(conversation: Conversation): object;
  read(data: string): StreamEvent;
}

const MAX_TOKENS = 2000;
const count = z.number().optional();

const anthropicUsage = z.object({ input_tokens: count.nullable(), output_tokens: count }).optional();
const anthropicEvent = z.object({
  type: z.string(),
  delta: z.object({ text: z.string().optional() }).optional(),
  message: z.object({ usage: anthropicUsage }).optional(),
  usage: anthropicUsage,
});

const openaiEvent = z.object({
  choices: z.array(z.object({ delta: z.object({ content: z.string().nullish() }).optional() })).default([]),
  usage: z.object({ prompt_tokens: count, completion_tokens: count }).nullish(),
  error: z.unknown().optional(),
});

export const VENDORS: Record<ModelProvider, Vendor> = {
  anthropic: {
    name: 'Anthropic',
    path: '/v1/messages',
    headers: (key) => ({ 'x-api-key': key, 'anthropic-version': '2023-06-01' }),
    body: ({ system, messages, maxTokens = MAX_TOKENS }) => ({ system, messages, max_tokens: maxTokens }),
    read(data) {
      const { type, delta, message, usage = message?.usage } = anthropicEvent.parse(JSON.parse(data));
      return {
        text: delta?.text,
        inputTokens: usage?.input_tokens ?? undefined,
        outputTokens: usage?.output_tokens,
        end: type === 'message_stop' ? 'done' : type === 'error' ? 'failed' : undefined,
      };
    },
  },
  openai: {
    name: 'OpenAI',
    path: '/v1/chat/completions',
    headers: (key) => ({ Authorization: `Bearer ${key}` }),
    body: ({ system, messages, maxTokens = MAX_TOKENS }) => ({
      messages: [{ role: 'system', content: system }, ...messages],
      max_completion_tokens: maxTokens,
      stream_options: { include_usage: true },
    }),
    read(data) {
      if (data === '[DONE]') return { end: 'done' };
      const { choices, usage, error } = openaiEvent.parse(JSON.parse(data));
      return {
        text: choices[0]?.delta?.content,
        inputTokens: usage?.prompt_tokens,
        outputTokens: usage?.completion_tokens,
        end: error ? 'failed' : undefined,
      };
    },
  },
};
