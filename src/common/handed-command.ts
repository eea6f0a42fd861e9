/** A shell with the command that it is handed, quoted as one word. What the command printed may follow. */
const SHELL = /^\S*sh -l?c ((?:'[^']*'|"(?:\\.|[^"\\])*"|\\.|[^\s'"\\])+)(?=\n\n|$)/s;
const QUOTED = /'([^']*)'|"((?:\\.|[^"\\])*)"|\\(.)/gs;

/** The command alone, as its author wrote it: Codex names the shell that it hands each one to. */
export const withoutShell = (text: string): string =>
  SHELL.exec(text)?.[1]?.replace(
    QUOTED,
    (_, single = '', double = '', sign = '') => single + double.replace(/\\([$`"\\])/g, '$1') + sign,
  ) ?? text;
