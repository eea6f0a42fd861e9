/** Long lists as files, written in pieces with a turn of the loop between two. */
import { Readable } from 'node:stream';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { FastifyReply } from 'fastify';
import { z } from 'zod';

/** The first page, or the one after the entry with that id; empty at the end. Each entry is JSON. */
type PageAfter = (id?: string) => string[];

async function* pagesOf(pageAfter: PageAfter): AsyncGenerator<string[]> {
  for (let page = pageAfter(); page.length > 0; page = pageAfter(JSON.parse(page.at(-1)!).id)) {
    yield page;
    await nextTurn();
  }
}

export const eachAsJson = (entries: { id: string }[]) => entries.map((entry) => JSON.stringify(entry));

export async function* jsonPieces(pageAfter: PageAfter): AsyncGenerator<string> {
  yield '[';
  let separator = '\n';
  for await (const page of pagesOf(pageAfter)) {
    yield separator + page.join(',\n');
    separator = ',\n';
  }
  yield '\n]\n';
}

function csvCell(value: unknown): string {
  // A spreadsheet would take it for a formula.
  const text = String(value ?? '').replace(/^[=+\-@\t\r]/, "'$&");
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

export interface Log {
  /** What the file's name begins with. */
  name: string;
  columns: string[];
  pageAfter: PageAfter;
}

async function* csvPieces({ columns, pageAfter }: Log) {
  const lineOf = (json: string) => {
    const entry = JSON.parse(json);
    const shown = { ...entry, createdAt: new Date(entry.createdAt).toISOString() };
    return `${columns.map((column) => csvCell(shown[column])).join(',')}\r\n`;
  };
  yield `${columns.join(',')}\r\n`;
  for await (const page of pagesOf(pageAfter)) yield page.map(lineOf).join('');
}

type Format = 'csv' | 'json';

export const sendPieces = (reply: FastifyReply, name: string, format: Format, pieces: AsyncIterable<string>) =>
  reply
    .type(format === 'csv' ? 'text/csv; charset=utf-8' : 'application/json; charset=utf-8')
    .header('Content-Disposition', `attachment; filename="${name}.${format}"`)
    // They stay texts up to the socket: as buffers they would leave the whole file behind as garbage outside the heap.
    .send(Readable.from(pieces, { highWaterMark: 1 }));

/** Of a route that answers a workspace's log. */
export const logExportSchema = {
  params: z.object({ orgId: z.string() }),
  querystring: z.object({ format: z.enum(['csv', 'json']).default('csv') }),
};

export function sendLog(reply: FastifyReply, format: Format, log: Log) {
  const day = new Date().toISOString().slice(0, 10);
  return sendPieces(reply, `${log.name}-${day}`, format, format === 'csv' ? csvPieces(log) : jsonPieces(log.pageAfter));
}
