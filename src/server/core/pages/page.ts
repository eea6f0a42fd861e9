import type { FastifyReply } from 'fastify';
import meadow from '../../../common/meadow.svg?raw';
import { Html, html } from './html';
import mark from './mark.svg?raw';
import frameStyle from './page.css?raw';

export interface Page {
  title: string;
  body: Html;
  status?: number;
  /** An address that the page goes to by itself. */
  goTo?: string;
  /** CSS of the page's own, after the frame's. */
  style?: string;
  /** The address of a script of ours. Only a page with one may run it, and show frames of ours. */
  script?: string;
}

const icon = `data:image/svg+xml,${encodeURIComponent(mark.replace('currentColor', '#d9472b'))}`;

/** No page runs anything but its own script, and none may be framed or post elsewhere; links may open the app. */
const POLICY = [
  "default-src 'none'",
  "img-src 'self' data:",
  "font-src 'self'",
  "style-src 'unsafe-inline'",
  "form-action 'self' nuvra:",
  "frame-ancestors 'none'",
  "base-uri 'none'",
].join('; ');

export function sendPage(reply: FastifyReply, { title, body, status = 200, goTo, style = '', script }: Page) {
  const page = html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title} · Nuvra</title>
<link rel="icon" href="${icon}">
${goTo && html`<meta http-equiv="refresh" content="0;url=${goTo}">`}
<style>${new Html(frameStyle + style)}</style>
${script && html`<script type="module" src="${script}"></script>`}
</head>
<body>
<main>
<div class="mark">${new Html(mark)}</div>
${body}
</main>
<div class="meadow">${new Html(meadow)}</div>
</body>
</html>`;
  return reply
    .status(status)
    .type('text/html; charset=utf-8')
    .headers({
      'Content-Security-Policy': script ? `${POLICY}; script-src 'self'; frame-src 'self'` : POLICY,
      'Cache-Control': 'no-store',
      // Addresses of these pages carry codes. Forms still name their origin, which "no-referrer" would hide.
      'Referrer-Policy': 'same-origin',
      'X-Content-Type-Options': 'nosniff',
    })
    .send(page.text);
}

export const failureLine = (sentence: string | null | undefined) =>
  sentence ? html`<p class="failure" role="alert">${sentence}</p>` : null;

export function sendFailurePage(reply: FastifyReply, status: number, sentence: string) {
  return sendPage(reply, {
    title: 'Not possible',
    status,
    body: html`<h1>${status === 404 ? 'Nothing here' : 'That didn’t work'}</h1><p>${sentence}</p>`,
  });
}
