// Plain JavaScript, because a worker thread gets no TypeScript loader when the server runs from its sources.
import { parentPort } from 'node:worker_threads';
import { micromark } from 'micromark';
import { gfm, gfmHtml } from 'micromark-extension-gfm';

/** Link definitions and wide tables can multiply a text. */
const MAX_HTML = 5_000_000;

parentPort.once('message', (markdown) => {
  const html = micromark(markdown, { extensions: [gfm()], htmlExtensions: [gfmHtml()] });
  parentPort.postMessage(html.length > MAX_HTML ? null : html);
});
parentPort.postMessage('ready');
