/*
 * Measures how long a room with 4,000 cached messages takes from the click to its last message
 * while the server is stopped. The page itself creates the room and puts the transcript into the
 * offline store through the desktop bridge. Then the server stops, and the room is opened and left
 * five times. The slowest opening decides.
 */
import { showSessions, signIn, startDesktopApp } from '../e2e/desktop-app';
import type { ChatMessage } from '../src/common/chat';
import type { PloveDesktop } from '../src/common/desktop';

const MESSAGES = 4000;
const PAINT_MS = 150;
const ROUNDS = 5;

type Bridge = { ploveDesktop: PloveDesktop };

/** The room as somebody left it yesterday, opened without the server. */
export async function run() {
  const app = await startDesktopApp();
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const page = await app.page();
    await showSessions(page);
    // This function runs in the page and cannot see the module's constants, so the count is passed
    // in.
    await page.evaluate(async (count) => {
      const { ploveDesktop } = globalThis as unknown as Bridge;
      const token = (await ploveDesktop.bootstrap()).auth?.token;
      const answer = await fetch(`${ploveDesktop.launch.serverUrl}/api/rooms`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
        body: JSON.stringify({ name: 'Yesterday', controlMode: 'open', approvalMode: 'off' }),
      });
      const room = await answer.json();
      // Timestamps rise by a millisecond each, which gives the messages a clear order.
      const messages = Array.from({ length: count }, (_, n): ChatMessage => {
        const role = n % 2 ? 'assistant' : 'user';
        return {
          id: `m${n}`,
          roomId: room.id,
          ts: 1e12 + n,
          agentId: 'a',
          role,
          status: 'done',
          content: `Line **${n}** of the day.`,
        };
      });
      const { localStorage } = globalThis as unknown as { localStorage: { setItem(key: string, value: string): void } };
      // The filter names the agent 'a', which all the messages carry, so it hides none of them.
      localStorage.setItem(`plove:roomView:${room.id}`, JSON.stringify({ chatFilterAgentId: 'a' }));
      await ploveDesktop.offline.commitTranscript(room.id, messages, { complete: true, room });
    }, MESSAGES);
    // The list must have the room before the server goes, since it is opened from there.
    await page.getByText('Yesterday').first().waitFor();
    await app.stopServer();

    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      times.push(
        await page.evaluate(
          async (last) => {
            const { document, performance, requestAnimationFrame } = globalThis as unknown as {
              document: { querySelector(at: string): { click(): void } | null; body: { textContent: string } };
              performance: { now(): number };
              requestAnimationFrame(next: (at: number) => void): void;
            };
            const start = performance.now();
            // A missing link does nothing here; the loop then gives up after ten seconds.
            document.querySelector('main a[href^="/room/"]')?.click();
            for (;;) {
              await new Promise(requestAnimationFrame);
              // The stored text has asterisks around the number, so this matches only once the
              // Markdown is rendered.
              if (document.body.textContent.includes(last)) return performance.now() - start;
              if (performance.now() - start > 10_000) throw new Error('The room never showed its last message.');
            }
          },
          `Line ${MESSAGES - 1} of the day.`,
        ),
      );
      await page.keyboard.press('Control+[');
      // The next round clicks this link and needs it back on the page.
      await page.getByRole('link', { name: 'Yesterday' }).waitFor();
    }
    // The first opening counts too: 160 ms there and 90 ms later would still fail the limit of
    // 150.
    const worst = Math.max(...times);
    return [
      {
        name: `From the click to the last of ${MESSAGES} cached messages, without the server`,
        value: `${Math.round(worst)} ms (first time ${Math.round(times[0]!)} ms)`,
        limit: `${PAINT_MS} ms`,
        ok: worst <= PAINT_MS,
      },
    ];
  } finally {
    await app.close();
  }
}
