/** What a program in the shell can ask the terminal on the page, and how the answer looks. */
const QUESTIONS = {
  attributes: { asked: /\x1b\[0?c/g, answered: /^\x1b\[\??[\d;]*c$/ },
  version: { asked: /\x1b\[>0?c/g, answered: /^\x1b\[>[\d;]*c$/ },
  cursor: { asked: /\x1b\[\??6n/g, answered: /^\x1b\[\??\d+;\d+R$/ },
  status: { asked: /\x1b\[5n/g, answered: /^\x1b\[\d*n$/ },
  mode: { asked: /\x1b\[\??\d+\$p/g, answered: /^\x1b\[\??\d+;\d+\$y$/ },
  setting: { asked: /\x1bP\$q/g, answered: /^\x1bP[01]\$r[^\x1b]*\x1b\\$/ },
  // One request may ask for several.
  color: { asked: /(?<=\x1b\][\d;?]{1,40};)\?/g, answered: /^\x1b\][\d;]+;rgb:[^\x1b]*\x1b\\$/ },
} as const;

const FOCUS_REPORT = /^\x1b\[[IO]$/;

/**
 * Every page that shows a terminal answers the questions in its output by itself, and so does a page that is shown old
 * output. A program wants one answer to each question that it asked; whatever comes beyond that would be typed into
 * the shell.
 */
export function createReplyFilter() {
  const open = new Map<string, number>();
  return {
    /** Notes the questions in what the shell's programs print. */
    onOutput(output: string): void {
      if (!output.includes('\x1b')) return;
      for (const [kind, { asked }] of Object.entries(QUESTIONS)) {
        const count = output.match(asked)?.length ?? 0;
        if (count > 0) open.set(kind, (open.get(kind) ?? 0) + count);
      }
    },
    /** Whether input from a page is meant for the shell. */
    accepts(input: string): boolean {
      if (input === '' || FOCUS_REPORT.test(input)) return false;
      const kind = Object.entries(QUESTIONS).find(([, { answered }]) => answered.test(input))?.[0];
      if (!kind) return true;
      const left = open.get(kind) ?? 0;
      if (left > 0) open.set(kind, left - 1);
      return left > 0;
    },
  };
}

/** A terminal's answer that the shell printed as text: "[?1;2c" or "[>0;276;0c", however the escape before it shows. */
const PRINTED_REPLY = /(?:\x1b|\^\[)?\[(?:\?\d+(?:;\d+)*|>\d+(?:;\d+)+)c/g;

export function sanitizeTerminalOutput(output: string): string {
  return output.replace(PRINTED_REPLY, '');
}
