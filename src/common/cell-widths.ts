import type { ITerminalAddon, IUnicodeVersionProvider, Terminal } from '@xterm/xterm';

const EMOJI = /\p{Emoji_Presentation}/u;
/** From here on, the tables lack what was added since 2020. */
const NEWER = 0x1f6d5;

/** Has a terminal give each character as many cells as shells and editors count for it: two for an emoji. */
export function countCells(terminal: Pick<Terminal, 'unicode'>, tables: ITerminalAddon): void {
  const register = (widths: IUnicodeVersionProvider) => {
    const known = widths.wcwidth.bind(widths);
    widths.wcwidth = (code) => (code > NEWER && EMOJI.test(String.fromCodePoint(code)) ? 2 : known(code));
    terminal.unicode.register(widths);
    terminal.unicode.activeVersion = widths.version;
  };
  tables.activate({ unicode: { register } } as unknown as Terminal);
}
