import type { ServerContext } from '../core/app';
import { transaction } from '../core/transaction';
import { forGithub, LINK, replaceLinks } from '../github/markdown-links';
import type { FinishedRun } from '../jobs/owner';
import { decoded } from '../uploads/artifact-links';
import { dropFiles } from '../uploads/file-store';
import { type IssueRow, issueById, updateIssue } from './issue';
import { fileUrl, type IssueFileRow, insertFile, writeIssueFile } from './issue-file';

const MAX_FILES = 20;

/** The file of the folder that an address means; null for the web, a heading or this server. */
function pathOf(address: string): string | null {
  // Agents name a place in a file as "a.ts:12" or "a.ts#L12".
  const path = address.replace(/(:\d{1,7}){1,2}$|#L[\dLC-]{1,20}$/, '');
  if (/^([a-z][a-z0-9+.-]*:|#|\/\/|\/api\/|$)/i.test(path)) return null;
  return decoded(path);
}

/** Stores the attempt's texts with copies of the files that it links, which else would go with the agent's folder. */
export async function collectWriteup(
  ctx: ServerContext,
  issue: IssueRow,
  { reply, readFile }: FinishedRun,
): Promise<void> {
  const words = issue.reply_md ?? reply;
  const paths = new Set(
    [...`${issue.saved_md ?? ''}\n${words}`.matchAll(LINK)].flatMap(
      ([, , , bracketed, bare]) => pathOf((bracketed ?? bare)!) ?? [],
    ),
  );
  const copies = new Map<string, IssueFileRow>();
  const relink = (markdown: string) =>
    replaceLinks(markdown, ({ whole, mark, words, address }) => {
      const copy = copies.get(pathOf(address) ?? '');
      return copy ? `${mark}[${words}](${fileUrl(copy)})` : whole;
    });
  const save = () => {
    // Somebody may have edited, cancelled or deleted it meanwhile.
    const now = issueById(ctx.db, issue.id);
    if (now?.job_id !== issue.job_id) return false;
    for (const file of copies.values()) insertFile(ctx.db, file);
    const [saved_md, writeup_md] = [now.saved_md, now.writeup_md].map((text) => text && relink(text));
    updateIssue(ctx.db, issue.id, { reply_md: relink(words), saved_md, writeup_md });
    return true;
  };
  let isSaved = false;
  try {
    for (const name of [...paths].slice(0, MAX_FILES)) {
      const file = await readFile(name);
      if (file) copies.set(name, await writeIssueFile(ctx, issue.id, 'artifacts', { ...file, name }));
    }
    isSaved = transaction(ctx, save);
  } finally {
    const unnamed = [...copies.values()].map(({ id }) => id);
    if (!isSaved) await dropFiles(ctx, issue.id, unnamed);
  }
}

/** What the agent saved, or the text before, and below it the last words of an attempt that saved nothing. */
export function pullRequestText({ saved_md, pr_text, reply_md, linear_key, linear_url }: IssueRow): string {
  const ticket = linear_key && `Linear: ${linear_url ? `[${linear_key}](${linear_url})` : linear_key}`;
  const before = saved_md ?? pr_text ?? '';
  const said = ticket && before.endsWith(ticket) ? before.slice(0, -ticket.length) : before;
  const text = forGithub(`${said.trim()}\n\n${reply_md ?? ''}`);
  return [text.trim(), ticket].filter(Boolean).join('\n\n');
}

/** Once its pull request is merged, a writeup doesn't speak of what its agent hadn't delivered as if that were in it. */
export function writeupOfMerged({ saved_md, pr_text, writeup_md }: IssueRow): Partial<IssueRow> {
  if (saved_md === null) return {};
  const parts = [pr_text, '## Not merged', 'The pull request was merged before this was in it:', writeup_md];
  return { writeup_md: parts.filter(Boolean).join('\n\n'), saved_md: null };
}

/** The answer is written at its end. */
export const withQuestion = (writeup: string, question: string) =>
  `${writeup}\n\n## Question\n\n${question}\n\n`.trimStart();
