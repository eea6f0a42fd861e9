/** What programs write to a terminal besides words: colours, titles, addresses of links. The last may be cut off. */
const TERMINAL_CODE =
  /\u001b(?:\[[0-?]*[ -/]*(?:[@-~]|$)|\][^\u0007\u001b\n]*(?:\u0007|\u001b\\|$)|[()][0-9A-Z]|[=>78cDEHM]|$)/g;

export const withoutTerminalCodes = (text: string): string =>
  text.includes('\u001b') ? text.replace(TERMINAL_CODE, '') : text;
