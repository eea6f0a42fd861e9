import type { MermaidConfig } from 'mermaid';
import { type MouseEvent, useEffect, useId, useRef, useState } from 'react';
import { desktop } from '../../api/platform';
import { isExternalHref } from '../../api/tab-nav';
import { type ResolvedTheme, useTheme } from '../../state/theme';
import { CodeBox } from '../code/code-box';
import { isCodeLanguage } from '../code/highlight-language';
import { TrustedHtml } from '../code/trusted-html';
import { drawDiagram } from './draw-diagram';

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
const isLarge = (source: string): boolean =>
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
const mermaidConfig = (theme: ResolvedTheme): MermaidConfig => ({
  startOnLoad: false,
  suppressErrorRendering: true,
  securityLevel: 'strict',
  secure: SECURE,
  dompurifyConfig: { FORBID_TAGS },
  fontFamily: 'ui-sans-serif, system-ui, sans-serif',
  theme: theme === 'dark' ? 'dark' : 'neutral',
  themeVariables: theme === 'dark' ? DARK : LIGHT,
});

const STILL_MS = 450;

/** The source as it was when it last stood still, so that a diagram in a growing reply isn't drawn at every word. */
function useSettled(source: string): string {
  const [settled, setSettled] = useState(source);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(source), STILL_MS);
    return () => clearTimeout(timer);
  }, [source]);
  return settled;
}

/** A link in a drawing would lead the whole window away. */
function followLink(event: MouseEvent<HTMLElement>): void {
  const link = event.target instanceof Element && event.target.closest('a');
  if (!link) return;
  event.preventDefault();
  const href = link.getAttribute('xlink:href') ?? link.getAttribute('href') ?? '';
  if (isExternalHref(href)) void desktop.openExternal(href);
}

let drawings = 0;

export function MermaidDiagram({ source }: { source: string }) {
  const { resolvedTheme } = useTheme();
  const instance = useId().replaceAll(':', '');
  const settled = useSettled(source);
  const [choice, setChoice] = useState<'source' | 'drawing'>();
  const [isPutOff, setPutOff] = useState(false);
  const showSource = choice ? choice === 'source' : isPutOff || isLarge(settled);
  const isAsked = choice === 'drawing';
  const box = useRef<HTMLDivElement>(null);
  const [drawn, setDrawn] = useState<{ svg: string; failed: boolean }>({ svg: '', failed: false });

  useEffect(() => {
    if (showSource) return;
    if (looksIncomplete(settled)) {
      setDrawn({ svg: '', failed: false });
      return;
    }
    setDrawn((drawn) => (drawn.failed ? { ...drawn, failed: false } : drawn));
    let overtaken = false;
    const request = {
      id: `mermaid-${instance}-${++drawings}`,
      source: settled,
      config: mermaidConfig(resolvedTheme),
    };
    const text = box.current?.closest('[data-markdown]') ?? undefined;
    void drawDiagram(request, () => !overtaken, { text, isAsked }).then((svg) => {
      if (overtaken) return;
      setDrawn({ svg: svg ?? '', failed: svg === null });
      setPutOff(svg === undefined);
    });
    return () => {
      overtaken = true;
    };
  }, [settled, showSource, isAsked, resolvedTheme, instance]);

  return (
    <div ref={box} data-mermaid="plove-mermaid-diagram" className="mt-2.5">
      <div className="mb-1 flex justify-end">
        <button
          type="button"
          onClick={() => setChoice(showSource ? 'drawing' : 'source')}
          className="rounded-sm px-1.5 py-0.5 text-xs text-muted transition-colors duration-(--time-hover) hover:bg-control hover:text-ink"
        >
          {showSource ? 'View diagram' : 'View source'}
        </button>
      </div>
      {drawn.svg && !showSource ? (
        <TrustedHtml
          html={drawn.svg}
          onClick={followLink}
          className="overflow-x-auto rounded-md border border-line bg-surface p-3 contain-paint [&>svg]:mx-auto [&>svg]:max-w-full"
        />
      ) : (
        <>
          {drawn.failed && !showSource && (
            <p className="mb-1.5 text-sm text-warning-text">Diagram could not be rendered — showing source.</p>
          )}
          <CodeBox text={showSource || drawn.failed ? settled : source} className="mt-0" />
        </>
      )}
    </div>
  );
}
