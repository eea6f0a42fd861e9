import { beginning } from '../../common/shorten';
import { framed } from '../agent-tools/material';

export interface Section {
  title: string;
  /** An empty one is left out. */
  body: string;
  /** It holds what agents wrote or fetched. */
  isMaterial?: true;
  /** Without it the section is never shortened. */
  cut?: {
    /** The lowest is shortened first. */
    order: number;
    /** The characters that stay whatever happens. */
    keep: number;
    /** The tool that gives the rest. */
    rest: string;
  };
}

function render({ title, body, isMaterial, cut }: Section, length: number): string {
  const shown = beginning(body, length);
  const text = isMaterial ? framed(shown) : shown;
  return `## ${title}\n\n${text}${length < body.length ? `\n[Shortened. For the rest: ${cut!.rest}.]` : ''}`;
}

/** The sections as one text, shortened in their order until it has at most `max` characters. */
export function fitSections(all: Section[], max: number): string {
  const sections = all.filter(({ body }) => body.trim());
  const lengths = new Map(sections.map((section) => [section, section.body.length]));
  const text = () => sections.map((section) => render(section, lengths.get(section)!)).join('\n\n');
  for (const section of sections.filter(({ cut }) => cut).sort((a, b) => a.cut!.order - b.cut!.order)) {
    const { keep } = section.cut!;
    if (text().length <= max) break;
    if (section.body.length <= keep) continue;
    lengths.set(section, keep);
    lengths.set(section, Math.min(section.body.length, keep + Math.max(0, max - text().length)));
  }
  return text();
}
