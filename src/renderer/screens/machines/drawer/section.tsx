/*
 * Draws one block of the drawer under a top border, with the title both shown and given to
 * assistive technology as the region's name.
 */
import type { ReactNode } from 'react';
import { SectionTitle } from '../section-title';

export function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="border-t border-line px-5 py-4">
      <SectionTitle>{title}</SectionTitle>
      <div className="flex flex-col gap-2">{children}</div>
    </section>
  );
}
