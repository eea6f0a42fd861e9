// Writes an answer or a failure in each of the three formats, streamed or whole.
import { STATUS_CODES } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';

/**
 * An empty variable also means 5, while "0" is a string with content and so turns the delay off.
 */
const DELAY_MS = Number(process.env.STUB_DELAY_MS || 5);
const ERROR_TYPES = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};

/**
 * The given headers come last, so they can replace the content type.
 */
export function sendJson(res, status, value, headers) {
  res.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(value));
}

/**
 * A status that Node has no text for, such as 529, gets "Overloaded", and one without a type of
 * its own is an `api_error`. Only the messages format wraps the error in an object with a type.
 */
export function sendFailure(res, format, { fail, message = STATUS_CODES[fail] ?? 'Overloaded', headers }) {
  const error = { type: ERROR_TYPES[fail] ?? 'api_error', message };
  sendJson(res, fail, format === 'messages' ? { type: 'error', error } : { error }, headers);
}

/** Bit by bit, as a model writes; a long text in no more than 200 pieces. */
async function inPieces(text = '', send) {
  // Spreading splits by code point, so no piece ends in the middle of a surrogate pair.
  const letters = [...text];
  // A text of 1000 letters goes out in 84 pieces of up to 12, one of 5000 in 200 pieces of 25. An
  // empty or missing text sends nothing.
  const size = Math.max(12, Math.ceil(letters.length / 200));
  for (let at = 0; at < letters.length; at += size) {
    send(letters.slice(at, at + size).join(''));
    await sleep(DELAY_MS);
  }
}

function messages({ id, think, say, calls, usage }, model) {
  // Parts that the answer lacks are falsy and filtered out. The first call's ID has no number and
  // the next ones count from 1: "toolu_x", "toolu_x1".
  const content = [
    think && { type: 'thinking', thinking: think, signature: 'c3R1Yg==' },
    say && { type: 'text', text: say },
    ...calls.map((call, at) => ({ type: 'tool_use', id: `toolu_${id}${at || ''}`, name: call.name, input: call.args })),
  ].filter(Boolean);
  const whole = {
    id: `msg_${id}`,
    type: 'message',
    role: 'assistant',
    model,
    content,
    stop_reason: calls.length > 0 ? 'tool_use' : 'end_turn',
    usage: {
      input_tokens: usage.input,
      cache_read_input_tokens: usage.cached,
      cache_creation_input_tokens: 0,
      output_tokens: usage.output,
    },
  };
  async function stream(write) {
    // The type goes out twice, as a field of the data and as the name of the server-sent event.
    const event = (type, data) => write({ type, ...data }, type);
    event('message_start', { message: { ...whole, content: [], stop_reason: null } });
    for (const [index, block] of content.entries()) {
      // The block is announced with its fields emptied, because a reader adds the deltas to what
      // it starts with; a filled block would have its text doubled.
      const start = (empty) => event('content_block_start', { index, content_block: { ...block, ...empty } });
      // Takes the kind of delta first and the piece later, so that the result can be handed to
      // `inPieces` as its `send`.
      const delta = (type, field) => (piece) =>
        event('content_block_delta', { index, delta: { type, [field]: piece } });
      if (block.type === 'thinking') {
        start({ thinking: '', signature: '' });
        await inPieces(think, delta('thinking_delta', 'thinking'));
        delta('signature_delta', 'signature')(block.signature);
      } else if (block.type === 'text') {
        start({ text: '' });
        await inPieces(say, delta('text_delta', 'text'));
      } else {
        start({ input: {} });
        // The pieces are cut without regard to JSON's structure, so they can be parsed only once
        // they are joined.
        await inPieces(JSON.stringify(block.input), delta('input_json_delta', 'partial_json'));
      }
      event('content_block_stop', { index });
    }
    event('message_delta', {
      delta: { stop_reason: whole.stop_reason, stop_sequence: null },
      usage: { output_tokens: usage.output },
    });
    event('message_stop');
  }
  return { whole, stream };
}

function responses({ id, think, say, calls, usage }, model) {
  const status = 'completed';
  // Arguments that are a string, such as a bare patch, make a custom tool call with the text as
  // its input. Any others make a function call with its arguments as JSON.
  const output = [
    think && { id: `rs_${id}`, type: 'reasoning', summary: [{ type: 'summary_text', text: think }] },
    say && {
      id: `msg_${id}`,
      type: 'message',
      role: 'assistant',
      status,
      content: [{ type: 'output_text', text: say, annotations: [] }],
    },
    ...calls.map((call, at) => ({
      id: `fc_${id}${at || ''}`,
      call_id: `call_${id}${at || ''}`,
      status,
      name: call.name,
      namespace: call.namespace,
      ...(typeof call.args === 'string'
        ? { type: 'custom_tool_call', input: call.args }
        : { type: 'function_call', arguments: JSON.stringify(call.args) }),
    })),
  ].filter(Boolean);
  // The input count includes the cached tokens here: 100 new and 900 cached give 1000. The
  // messages format reports the two apart.
  const whole = {
    id: `resp_${id}`,
    object: 'response',
    model,
    status,
    output,
    usage: {
      input_tokens: usage.input + usage.cached,
      input_tokens_details: { cached_tokens: usage.cached },
      output_tokens: usage.output,
      output_tokens_details: { reasoning_tokens: 0 },
      total_tokens: usage.input + usage.cached + usage.output,
    },
  };
  async function stream(write) {
    // Numbers the events of one stream from 0, in the order in which they are written.
    let count = 0;
    const event = (type, data) => write({ type, sequence_number: count++, ...data }, type);
    event('response.created', { response: { ...whole, status: 'in_progress', output: [], usage: null } });
    for (const [output_index, item] of output.entries()) {
      // Only a message is announced empty and then filled by deltas. Reasoning and calls are
      // already complete when they are added, and the done event repeats the item in full.
      const isText = item.type === 'message';
      event('response.output_item.added', { output_index, item: isText ? { ...item, content: [] } : item });
      if (isText) {
        await inPieces(say, (delta) =>
          event('response.output_text.delta', { item_id: item.id, output_index, content_index: 0, delta }),
        );
      }
      event('response.output_item.done', { output_index, item });
    }
    event('response.completed', { response: whole });
  }
  return { whole, stream };
}

function chat({ id, think, say, calls, usage }, model) {
  const hasCalls = calls.length > 0;
  const tool_calls = calls.map((call, index) => ({
    index,
    id: `call_${id}${index || ''}`,
    type: 'function',
    function: { name: call.name, arguments: JSON.stringify(call.args) },
  }));
  const finish_reason = hasCalls ? 'tool_calls' : 'stop';
  const head = { id: `chat_${id}`, created: 0, model };
  // An answer that says nothing has null content. Missing reasoning is undefined, which JSON
  // leaves out, and `tool_calls` is absent when there are no calls.
  const message = {
    role: 'assistant',
    content: say ?? null,
    reasoning_content: think,
    ...(hasCalls && { tool_calls }),
  };
  const whole = {
    ...head,
    object: 'chat.completion',
    choices: [{ index: 0, message, finish_reason }],
    usage: {
      prompt_tokens: usage.input + usage.cached,
      prompt_tokens_details: { cached_tokens: usage.cached },
      completion_tokens: usage.output,
      total_tokens: usage.input + usage.cached + usage.output,
    },
  };
  async function stream(write) {
    // Writes without an event name, so these chunks go out as bare data lines.
    const chunk = (delta, finish_reason = null, more = {}) =>
      write({ ...head, object: 'chat.completion.chunk', choices: [{ index: 0, delta, finish_reason }], ...more });
    chunk({ role: 'assistant', content: '' });
    await inPieces(think, (reasoning_content) => chunk({ reasoning_content }));
    await inPieces(say, (content) => chunk({ content }));
    // All calls go in one chunk with their full arguments; only the reasoning and the text are
    // sent in pieces.
    if (hasCalls) chunk({ tool_calls });
    // The finish reason and the usage come last, with an empty delta, once all content is out.
    chunk({}, finish_reason, { usage: whole.usage });
  }
  return { whole, stream };
}

export async function sendAnswer(res, { format, model, body }, answer) {
  // The whole answer is built even for a stream, which takes its parts from it.
  const { whole, stream } = { messages, responses, chat }[format](answer, model);
  if (!body.stream) return sendJson(res, 200, whole);
  res.writeHead(200, { 'content-type': 'text/event-stream' });
  await stream((data, name) => res.write(`${name ? `event: ${name}\n` : ''}data: ${JSON.stringify(data)}\n\n`));
  // A chat stream ends with a [DONE] line, whereas the other two formats close with a named event
  // of their own.
  res.end(format === 'chat' ? 'data: [DONE]\n\n' : undefined);
}
