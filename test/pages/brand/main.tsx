/** The opening logo and the wordmark alone, for tests in a real browser. They drive them through `window.brand`. */
import './main.css';
import type { ComponentProps } from 'react';
import { createRoot } from 'react-dom/client';
import { GlassIconReveal } from '../../../src/renderer/kit/brand/reveal/glass-icon-reveal';
import { TabActiveProvider } from '../../../src/renderer/lib/on-view';
import { NuvraLetterbloom } from '../../../src/renderer/room/wordmark/nuvra-letterbloom';
import { calls, changeable, record } from '../recording';

interface Shown {
  /** Drawn in software, which the app never does. */
  reveals?: Partial<ComponentProps<typeof GlassIconReveal>>[];
  garden?: boolean;
  isTabActive?: boolean;
}

/**
 * It starts empty, so the page shows neither a logo nor the wordmark until a test calls `show`.
 */
const { show, useValue } = changeable<Shown>({});
Object.assign(window, { brand: { calls, show } });
/**
 * Made once, outside the component, so that a new render doesn't hand the logos a new function.
 */
const onComplete = record('complete');

/**
 * A logo's key is the JSON of its props: going from `{}` to `{ loop: true }` mounts a new one
 * instead of updating the old, and two equal entries would clash. The props are spread last, so
 * they win over the defaults here, `onComplete` included.
 */
function Page() {
  const { reveals = [], garden, isTabActive = true } = useValue();
  return (
    <TabActiveProvider active={isTabActive}>
      <div className="flex h-dvh flex-wrap content-start bg-page">
        {reveals.map((props) => (
          <GlassIconReveal
            key={JSON.stringify(props)}
            logo="/images/logos.svg"
            loop={false}
            allowSoftware
            onComplete={onComplete}
            className="size-80"
            {...props}
          />
        ))}
        {garden && <NuvraLetterbloom />}
      </div>
    </TabActiveProvider>
  );
}

createRoot(document.getElementById('root')!).render(<Page />);
