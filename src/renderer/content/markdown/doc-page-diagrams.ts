/** Draws the diagrams of a doc's web page, in the browser of whoever reads it. The build makes one file of this. */
import { isDiagram, isLarge, looksIncomplete, mermaidConfig } from './diagram-rules';
import { drawDiagram } from './draw-diagram';

const dark = matchMedia('(prefers-color-scheme: dark)');
let drawings = 0;

function show(pre: HTMLPreElement, source: string): void {
  const view = document.createElement('div');
  view.className = 'diagram';
  const toggle = document.createElement('button');
  toggle.type = 'button';
  const drawing = document.createElement('div');
  pre.replaceWith(view);
  view.append(toggle, drawing, pre);

  let showsSource = isLarge(source);
  const update = async (isAsked = false) => {
    toggle.textContent = showsSource ? 'View diagram' : 'View source';
    const attempt = ++drawings;
    view.dataset.attempt = String(attempt);
    const isWanted = () => view.dataset.attempt === String(attempt);
    const config = mermaidConfig(dark.matches ? 'dark' : 'light');
    const request = { id: `mermaid-${attempt}`, source, config };
    const svg = showsSource ? '' : await drawDiagram(request, isWanted, { text: document, isAsked });
    if (!isWanted()) return;
    if (svg === undefined) {
      showsSource = true;
      return void update();
    }
    // Drawn at the strict level, and without addresses that would load something.
    drawing.innerHTML = svg ?? 'Diagram could not be rendered — showing source.';
    drawing.hidden = svg === '';
    pre.hidden = Boolean(svg);
  };
  toggle.onclick = () => {
    showsSource = !showsSource;
    void update(true);
  };
  dark.addEventListener('change', () => void update());
  void update();
}

for (const code of document.querySelectorAll<HTMLElement>('pre > code[class^="language-"]')) {
  const source = code.textContent.replace(/\n$/, '');
  const language = code.className.slice('language-'.length).toLowerCase();
  if (isDiagram(source, language) && !looksIncomplete(source)) show(code.parentElement as HTMLPreElement, source);
}
