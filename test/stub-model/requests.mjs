// Reads a request of any of the three formats into one shape.

/** What the agent tools add in the person's name. */
const ADDED =
  /^\s*(<(system-reminder|environment_context|turn_aborted|subagent_notification|recommended_plugins|skill)>|# AGENTS\.md instructions|\[Request interrupted|\[Image[: ]|Tool loaded\.$|Base directory for this skill|Attached (media|image\(s\)) from tool result|ERROR: Cannot read )/;
/** How Claude Code, with its tools still on offer, and Codex have a full context summed up. */
export const ASKS_FOR_SUMMARY = /^(CRITICAL: Respond with TEXT ONLY|You are performing a CONTEXT CHECKPOINT)/;
/**
 * Group 1 holds a tagged folder, group 2 an absolute path up to the end of its line. `matchAll`
 * throws without the g flag.
 */
const FOLDER = /<cwd>([^<]+)<\/cwd>|[Ww]orking directory: (\/.*)/g;

/**
 * A plain string counts as one text block, and missing content as no blocks.
 */
const blocksOf = (content) => (typeof content === 'string' ? [{ text: content }] : (content ?? []));
const textOf = (content) =>
  blocksOf(content)
    .flatMap(({ text }) => text ?? [])
    .join('\n');
/**
 * One row for each block that has text; empty texts and other blocks give none.
 */
const said = (role, content) => blocksOf(content).flatMap(({ text }) => (text ? [{ role, text }] : []));

/** Each answers a row of `{ role, text }`, `{ call, name }` and `{ resultOf, text }`. */
const conversationIn = {
  messages: ({ system, messages = [] }) => [
    ...said('system', system),
    ...messages.flatMap(({ role, content }) =>
      blocksOf(content).flatMap((block) => {
        if (block.type === 'tool_use') return { call: block.id, name: block.name };
        if (block.type === 'tool_result') return { resultOf: block.tool_use_id, text: textOf(block.content) };
        return said(role, [block]);
      }),
    ),
  ],
  responses: ({ instructions, input = [] }) => [
    ...said('system', instructions),
    ...(typeof input === 'string' ? [{ role: 'user', content: input }] : input).flatMap((item) => {
      // This test must come before the next one: an output carries a `call_id` too, and would
      // otherwise be taken for a new call.
      if (item.type?.endsWith('_output')) return { resultOf: item.call_id, text: textOf(item.output) };
      if (item.call_id) return { call: item.call_id, name: item.name ?? item.type };
      return item.role ? said(item.role, item.content) : [];
    }),
  ],
  chat: ({ messages = [] }) =>
    messages.flatMap(({ role, content, tool_calls, tool_call_id }) => {
      if (role === 'tool') return { resultOf: tool_call_id, text: textOf(content) };
      return [...said(role, content), ...(tool_calls ?? []).map((c) => ({ call: c.id, name: c.function.name }))];
    }),
};

/**
 * Tools in a namespace are flattened to "namespace__name", the form in which the Codex table looks
 * for "__spawn_agent". A tool without a name goes by its type.
 */
const namesOf = (tool) =>
  tool.type === 'namespace'
    ? tool.tools.map(({ name }) => `${tool.name}__${name}`)
    : (tool.function?.name ?? tool.name ?? tool.type);

/** `summaries` holds the turns that a summary stands for, by a mark in its text. */
export function readRequest(format, { url, headers }, body, summaries) {
  const system = [];
  let turns = [];
  // Results carry only the ID of their call, so the names are kept here as the calls go by.
  const called = new Map();
  for (const { role, text, call, name, resultOf } of conversationIn[format](body)) {
    const mark = role === 'user' && [...summaries.keys()].find((each) => text.includes(each));
    // The turns behind the summary replace all that were read so far. They are cloned because
    // later results are pushed into the last turn, which would otherwise change the stored ones.
    if (mark) turns = structuredClone(summaries.get(mark));
    else if (call) called.set(call, name);
    else if (resultOf) turns.at(-1)?.results.push({ tool: called.get(resultOf), text });
    else if (role === 'user' && !ADDED.test(text)) turns.push({ prompt: text, results: [] });
    else if (role !== 'assistant') system.push(text);
  }
  // The last turn is the one to answer, and what stays in `turns` becomes `earlier`. A request
  // without any prompt gets an empty one.
  const { prompt, results } = turns.pop() ?? { prompt: '', results: [] };
  const tools = (body.tools ?? []).flatMap(namesOf);
  // The last folder named wins, so a later change of folder overrides the first. Without any,
  // STUB_CWD and then "/tmp" apply.
  const folder = [...system.join('\n').matchAll(FOLDER)].at(-1);
  return {
    format,
    isSide: tools.length === 0 || ASKS_FOR_SUMMARY.test(prompt),
    path: url,
    headers,
    key: headers['x-api-key'] ?? headers.authorization?.replace(/^Bearer /i, '') ?? '',
    model: body.model,
    system: system.join('\n'),
    tools,
    cwd: folder?.[1] ?? folder?.[2] ?? process.env.STUB_CWD ?? '/tmp',
    prompt,
    results,
    earlier: turns,
    body,
  };
}
