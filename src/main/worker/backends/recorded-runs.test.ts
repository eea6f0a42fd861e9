import { describe, expect, it } from 'vitest';
import { AGENT_TOOLS } from '../../../common/agent-tools';
import type { AgentBackendKind, AgentEvent } from '../../../common/worker';
import { recordedLines, replay } from '../fixtures/replay';
import { getBackend } from './index';

const ANSWER = 'Done. I wrote **hello.txt** and changed its greeting.\n\n```js\nconsole.log("hello");\n```\n';
const FILE = '/home/dev/demo/hello.txt';

/** The story that a stream tells, whichever tool it comes from. */
function story(events: AgentEvent[]): string[] {
  const told = events.flatMap((event) => {
    switch (event.kind) {
      case 'thinking_delta':
      case 'thinking_final':
        return 'think';
      case 'assistant_delta':
      case 'assistant_final':
        return 'say';
      case 'tool_done': {
        const name = event.name.toLowerCase().replace('shell', 'bash');
        return event.diffPatch ? `${name} with diff` : name;
      }
      case 'done':
        return event.usage ? 'done with usage' : 'done';
      default:
        return [];
    }
  });
  return told.filter((step, index) => step !== told[index - 1]);
}

const work = (write: string, edit: string) => ['think', 'say', 'bash', 'say', write, 'say', edit, 'say'];

/** Each tool has a recorded run in `fixtures/`. */
const STORIES: Record<AgentBackendKind, string[]> = {
  // Claude Code thinks again before every step.
  'claude-code': [
    ...['think', 'say', 'bash', 'think', 'say', 'write with diff', 'think', 'say', 'edit with diff', 'think', 'say'],
    'done with usage',
  ],
  // Codex writes by a command and edits with a patch; what changed comes from git.
  codex: ['think', 'say', 'bash', 'say', 'bash', 'edit', 'say', 'done with usage'],
  opencode: [...work('write', 'edit'), 'done with usage'],
  cursor: [...work('write with diff', 'edit with diff'), 'done'],
};

describe('the same piece of work, told by each tool', () => {
  it.each(Object.entries(STORIES))('%s', (name, expected) => {
    const kind = name as AgentBackendKind;
    const events = replay(getBackend(kind), recordedLines(AGENT_TOOLS[kind].id));
    expect(story(events)).toEqual(expected);

    expect(events[0]).toMatchObject({ kind: 'session', sessionId: expect.stringMatching(/\S/) });
    expect(events.at(-1)).toMatchObject({ kind: 'done', result: expect.stringContaining(ANSWER) });
    const tools = events.filter((event) => event.kind === 'tool_start' || event.kind === 'tool_done');
    expect(tools.find((event) => event.kind === 'tool_done')?.detail).toMatch(
      /^\$ .*ls -a.*\n\n(exit 0\n)?\.\n\.\.\n\.git\nREADME\.md$/,
    );
    expect(tools.at(-1)).toMatchObject({ kind: 'tool_done', path: FILE });
    // Every call that begins ends, under the same id.
    const ids = (of: string) => new Set(tools.filter(({ kind }) => kind === of).map(({ callId }) => callId));
    expect(ids('tool_start')).toEqual(ids('tool_done'));
    // Texts only ever grow within one thought and one message.
    const replies = events.flatMap((event) => (event.kind === 'assistant_delta' ? event.text : []));
    for (const [index, text] of replies.entries()) expect(text.startsWith(replies[index - 1] ?? '')).toBe(true);
  });
});
