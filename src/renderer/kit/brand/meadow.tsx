import { useEffect, useState } from 'react';
import { cn } from '../../lib/cn';

/**
 * The poppies along the lower edge of an open place. Drawn into the page, not as a picture, so that they take the
 * colours of the theme; loaded after everything that a person needs.
 */
export function Meadow({ className }: { className?: string }) {
  const [drawing, setDrawing] = useState('');
  useEffect(() => {
    let gone = false;
    import('../../../common/meadow.svg?raw').then(
      ({ default: svg }) => gone || setDrawing(svg),
      () => {},
    );
    return () => {
      gone = true;
    };
  }, []);
  if (!drawing) return null;
  return (
    <div
      aria-hidden
      className={cn('pointer-events-none absolute inset-x-0 bottom-0 animate-rise [&>svg]:block', className)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: our own drawing, built into the pages
      dangerouslySetInnerHTML={{ __html: drawing }}
    />
  );
}
