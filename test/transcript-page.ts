/** Drives the page that holds a transcript alone, with what the agent tools were recorded doing. */
import { randomUUID } from 'node:crypto';
import type { Page } from 'playwright-core';
import { AGENT_BACKENDS, AGENT_TOOLS } from '../src/common/agent-tools';
import type { ChatMessage } from '../src/common/chat';
import { getBackend } from '../src/main/worker/backends';
import { type RecordedRun, recordedLines, replay } from '../src/main/worker/fixtures/replay';
import { type Transcript, transcribe } from '../src/server/runs/transcribe';

export const TRANSCRIPT_PAGE = 'test/pages/transcript';

/** Changes what the transcript of a page is given, and has it drawn. */
export const show = (page: Page, change: object) => page.evaluate(`window.transcript.show(${JSON.stringify(change)})`);

/** The element that scrolls the transcript, in scripts for its page. */
export const VIEW = "document.querySelector('[data-analytics-mask]').parentElement";

/** What a recorded run wrote into its room, as the server stores it. */
export function recordedMessages(run: RecordedRun, start: number): ChatMessage[] {
  const backend = AGENT_BACKENDS.find((each) => AGENT_TOOLS[each].id === run)!;
  const transcript: Transcript = { backend, closedUpTo: 0, open: null, calls: new Map() };
  const messages = new Map<string, ChatMessage>();
  for (const event of replay(getBackend(backend), recordedLines(run))) {
    for (const { messageId, fields } of transcribe(transcript, event, randomUUID)) {
      const ts = start + 1000 * messages.size;
      const held = messages.get(messageId) ?? {
        id: messageId,
        roomId: 'r',
        agentId: run,
        ts,
        role: 'assistant',
        content: '',
      };
      messages.set(messageId, { ...held, ...fields });
    }
  }
  return [...messages.values()];
}
