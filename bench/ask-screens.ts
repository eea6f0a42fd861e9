/*
 * Measures what asking a question and streaming its answer cost the page when 200 answers already
 * stand in the thread. The conversation is written straight into the store, and a held model
 * answers only when told to, so each phase can be timed alone. First comes the sending, then a
 * count of elements rendered outside the live row, then the stream up to the stored answer.
 */
import { callAsPerson } from '../e2e/agent-app';
import { type DesktopApp, showPage, signIn, startDesktopApp } from '../e2e/desktop-app';
import { withStore } from '../e2e/teammate';
import { addToThread, createThread } from '../src/server/ask/thread';
import { type HeldAnswer, startHeldModel } from '../src/server/testing/held-model';
import { longestTask, taskFigures, until } from './support/long-tasks';
import { renderedBy } from './support/rendered-by';

const ANSWERS = 200;
const PIECES = 600;
const PARAGRAPH = 'A failed payout is **retried** three times with `retryWithBackoff`, and then a person is told [1].';
const LIVE_ROW = '[aria-label="Answer being written"]';

function storeConversation(app: DesktopApp, orgId: string): string {
  const sources = Array.from({ length: 8 }, (_, index) => ({
    ...{ n: index + 1, kind: 'memory', id: null, title: `Payout retries ${index}`, subtitle: 'Decision' },
    ...{ snippet: PARAGRAPH.repeat(4), href: '/knowledge', at: null, score: 0.8, used: true },
  }));
  return withStore(app, ({ db }) => {
    const personId = db.prepare<[], string>('SELECT id FROM people').pluck().get()!;
    const threadId = createThread(db, { orgId, personId }, 'Payouts');
    for (let n = 0; n < ANSWERS; n++) {
      addToThread(db, threadId, { role: 'user', content: `How often is payout ${n} retried?` });
      // The number makes each answer's text unique, and the run waits for the last one to know
      // that the thread is drawn.
      const content = `${PARAGRAPH}\n\n- ${PARAGRAPH}\n- That is answer ${n}.`;
      addToThread(db, threadId, { role: 'assistant', content, sources, citations: [1, 2, 3] });
    }
    return threadId;
  });
}

async function write(answer: HeldAnswer, pieces: number): Promise<void> {
  // Splits after each space and keeps it, so the pieces join to the same text. The paragraph gives
  // 16 pieces, and piece 16 begins it again; 600 pieces make 37 and a half paragraphs.
  const words = `${PARAGRAPH}\n\n`.split(/(?<= )/);
  for (let piece = 0; piece < pieces; piece++) {
    answer.say(words[piece % words.length]!);
    await new Promise((next) => setTimeout(next, 5));
  }
}

/** What an answer costs the page while it streams into a long conversation. */
export async function run() {
  const model = await startHeldModel();
  const app = await startDesktopApp({ env: { ASK_NUVRA_ANTHROPIC_API_KEY: 'bench', NUVRA_ANTHROPIC_API: model.url } });
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const orgId: string = (await callAsPerson(app, 'POST', '/orgs', { name: 'Acme' })).org.id;
    const memory = { scope: 'shared', kind: 'note', title: 'Payout retries', content: PARAGRAPH };
    await callAsPerson(app, 'POST', `/brain/${orgId}/memories`, memory);
    const page = await app.page();
    await showPage(page, `/ask?org=${orgId}&thread=${storeConversation(app, orgId)}`);
    await page.getByText(`That is answer ${ANSWERS - 1}.`).waitFor();
    await page.getByRole('textbox', { name: 'Ask Ardix' }).fill('How often is a failed payout retried?');

    // Asked for before the form is sent, so the request cannot slip past.
    const request = model.next();
    const isLive = `document.querySelector('${LIVE_ROW}')`;
    // The model has said nothing yet when the live row appears, so this covers the asking alone.
    const sending = await longestTask(page, `document.querySelector('main form').requestSubmit(); ${until(isLive)}`);
    const answer = await request;
    // Leaves out the live row and all inside it, which may render with each piece.
    const others = `main :is([data-row], [data-row] :is(a, button), form, textarea):not(${LIVE_ROW}, ${LIVE_ROW} *)`;
    const redrawn = await renderedBy(page, others, () => write(answer, 20));
    // Both must run at once: the measurement ends when the live row is gone, and that waits for
    // the end of the answer. Awaiting the measurement first would never start the writing.
    const [streaming] = await Promise.all([
      longestTask(page, until(`!${isLive}`)),
      write(answer, PIECES).then(answer.end),
    ]);
    return [
      ...taskFigures({
        [`Asking after ${ANSWERS} answers`]: sending,
        [`Streaming ${PIECES} pieces there, to the stored answer`]: streaming,
      }),
      {
        name: 'Elements outside the live row that a piece renders',
        value: String(redrawn),
        limit: '0',
        ok: redrawn === 0,
      },
    ];
  } finally {
    await app.close();
    model.stop();
  }
}
