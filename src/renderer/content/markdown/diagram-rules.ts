/** What is a diagram and how it is drawn, in the app and on a doc's web page. */
import type { MermaidConfig } from 'mermaid';
import { isCodeLanguage } from '../code/highlight-language';

const MERMAID_START =
  /^(?:sequenceDiagram|erDiagram|classDiagram|stateDiagram|gitGraph|C4Context|quadrantChart|sankey-beta|xychart-beta|block-beta|(?:flowchart|graph|gantt|pie|journey|mindmap|timeline)\b)/i;

const isMermaidDiagramSource = (text: string): boolean => MERMAID_START.test(text.trim());

/** Code tagged "mermaid" is a diagram, and so is code with a tag that names no language when it begins like one. */
export const isDiagram = (text: string, language: string): boolean =>
  language === 'mermaid' || (language !== '' && !isCodeLanguage(language) && isMermaidDiagramSource(text));

/** Too short to be a diagram: it is still being written. */
export const looksIncomplete = (source: string): boolean =>
  source.trim().length < 8 || source.split('\n').filter((line) => line.trim()).length < 2;

/** One of these takes seconds to draw, and the window a moment to show: that waits until somebody asks for it. */
export const isLarge = (source: string): boolean =>
  source.length > 10_000 || source.split(/[\n;]/).filter((statement) => statement.trim()).length > 200;

const DARK = {
  background: '#121212',
  primaryColor: '#2a3f5f',
  primaryTextColor: '#e4e4e4',
  lineColor: '#6e6e6e',
  secondaryColor: '#1a1a1a',
  tertiaryColor: '#252525',
  edgeLabelBackground: '#1a1a1a',
  // The renderer's own are black slices, and dark words on the first branch and a mind map's root.
  gitBranchLabel0: '#e4e4e4',
  ...Object.fromEntries(
    ['#2a4d8f', '#5b3a8e', '#0f5f46', '#7a4a12', '#7d2a2a', '#3f5a1a'].map((color, i) => [`pie${i + 1}`, color]),
  ),
};
const LIGHT = {
  background: '#ffffff',
  primaryColor: '#eff6ff',
  primaryBorderColor: '#93c5fd',
  primaryTextColor: '#18181b',
  lineColor: '#a1a1aa',
  secondaryColor: '#f4f4f5',
  tertiaryColor: '#fafafa',
};

/** What a diagram's own text can't change: by default the first line, and what would get into its style sheet unread. */
const SECURE = [
  ...['secure', 'securityLevel', 'startOnLoad', 'maxTextSize', 'suppressErrorRendering', 'maxEdges'],
  ...['themeCSS', 'themeVariables', 'fontFamily', 'altFontFamily', 'dompurifyConfig'],
];

/** A label must not pass for the app asking for a password. Naming any tags replaces the default, which is `style`. */
const FORBID_TAGS = ['style', 'form', 'input', 'button', 'textarea', 'select', 'option', 'fieldset', 'dialog'];

/** The drawing goes into the page as markup: the strict level escapes its labels and binds no scripts. */
export const mermaidConfig = (theme: 'light' | 'dark'): MermaidConfig => ({
  startOnLoad: false,
  suppressErrorRendering: true,
  securityLevel: 'strict',
  secure: SECURE,
  dompurifyConfig: { FORBID_TAGS },
  fontFamily: 'ui-sans-serif, system-ui, sans-serif',
  theme: theme === 'dark' ? 'dark' : 'neutral',
  themeVariables: theme === 'dark' ? DARK : LIGHT,
});
