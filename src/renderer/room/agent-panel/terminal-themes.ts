import type { ITheme } from '@xterm/xterm';
import type { ResolvedTheme } from '../../state/theme';

const DARK = {
  red: '#f07070',
  green: '#3ecf8e',
  yellow: '#e8a23a',
  blue: '#4d9fff',
  magenta: '#c084fc',
  cyan: '#38bdf8',
};

/** The colours of every terminal in the pages. */
export const TERMINAL_THEMES: Record<ResolvedTheme, ITheme> = {
  dark: {
    background: '#141414',
    foreground: '#cccccc',
    cursor: '#aeafad',
    cursorAccent: '#141414',
    selectionBackground: '#264f78',
    black: '#1e1e1e',
    ...DARK,
    white: '#e4e4e4',
    brightBlack: '#6e6e6e',
    brightRed: DARK.red,
    brightGreen: DARK.green,
    brightYellow: DARK.yellow,
    brightBlue: DARK.blue,
    brightMagenta: DARK.magenta,
    brightCyan: DARK.cyan,
    brightWhite: '#ffffff',
  },
  light: {
    background: '#fafafa',
    foreground: '#27272a',
    cursor: '#3f3f46',
    cursorAccent: '#fafafa',
    selectionBackground: '#bfdbfe',
    black: '#27272a',
    red: '#dc2626',
    green: '#059669',
    yellow: '#b45309',
    blue: '#2563eb',
    magenta: '#9333ea',
    cyan: '#0891b2',
    white: '#a1a1aa',
    brightBlack: '#71717a',
    brightRed: '#ef4444',
    brightGreen: '#10b981',
    brightYellow: '#d97706',
    brightBlue: '#3b82f6',
    brightMagenta: '#a855f7',
    brightCyan: '#06b6d4',
    brightWhite: '#d4d4d8',
  },
};
