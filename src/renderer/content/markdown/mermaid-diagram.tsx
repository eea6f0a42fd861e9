/*
 * Turns a diagram's source into a drawing and falls back to a code box while there is none. The
 * source first settles, then an effect hands it with the theme's configuration to drawDiagram. An
 * SVG string is shown, null marks a failure, and undefined puts the drawing off, which shows the
 * source until the reader presses the button. That press also sets isAsked, so the effect runs
 * again as an explicit request.
 */
import { type MouseEvent, useEffect, useId, useRef, useState } from 'react';
import { desktop } from '../../api/platform';
import { isExternalHref } from '../../api/tab-nav';
import { useSettled } from '../../lib/use-settled';
import { useTheme } from '../../state/theme';
import { CodeBox } from '../code/code-box';
import { TrustedHtml } from '../code/trusted-html';
import { isLarge, looksIncomplete, mermaidConfig } from './diagram-rules';
import { drawDiagram } from './draw-diagram';

export { looksIncomplete };

/** A diagram in a growing reply isn't drawn at every word. */
const STILL_MS = 450;

/** A link in a drawing would lead the whole window away. */
function followLink(event: MouseEvent<HTMLElement>): void {
  const link = event.target instanceof Element && event.target.closest('a');
  if (!link) return;
  // Cancelled before the address is checked, so a link that isn't external does nothing when
  // clicked.
  event.preventDefault();
  const href = link.getAttribute('xlink:href') ?? link.getAttribute('href') ?? '';
  if (isExternalHref(href)) void desktop.openExternal(href);
}

/**
 * Shared by all diagrams and raised for each request, so a redraw after a theme change gets a new
 * id too.
 */
let drawings = 0;

export function MermaidDiagram({ source }: { source: string }) {
  const { resolvedTheme } = useTheme();
  // Colons have a meaning of their own in CSS selectors, so they are kept out of the drawing's id.
  const instance = useId().replaceAll(':', '');
  const settled = useSettled(source, STILL_MS);
  const [choice, setChoice] = useState<'source' | 'drawing'>();
  const [isPutOff, setPutOff] = useState(false);
  // The reader's choice outranks both automatic reasons for showing the source.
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
    // Clears an earlier failure but keeps an earlier picture in place until the next one arrives.
    // Returning the same object avoids a needless render.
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
    // Runs on unmount as well as before the next request, so a late result can't replace a newer
    // one.
    return () => {
      overtaken = true;
    };
  }, [settled, showSource, isAsked, resolvedTheme, instance]);

  return (
    <div ref={box} data-mermaid="plove-mermaid-diagram" className="mt-2.5">
      <div className="mb-1 flex justify-end select-none">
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
            <p className="mb-1.5 text-sm text-warning-text select-none">
              Diagram could not be rendered — showing source.
            </p>
          )}
          <CodeBox text={showSource || drawn.failed ? settled : source} className="mt-0" />
        </>
      )}
    </div>
  );
}
