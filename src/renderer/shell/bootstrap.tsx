import { useEffect, useLayoutEffect, useState } from 'react';
import type { DesktopBootstrap } from '../../common/desktop';
import { desktop } from '../api/platform';
import { NuvraLoading } from '../kit/brand/nuvra-loading';
import { Button } from '../kit/button';
import { hasGraphicsCard } from '../lib/graphics-card';
import { noteServer } from '../lib/no-answer';
import { failureText } from '../lib/resource';
import { takesInput } from '../lib/takes-input';
import { recoverDrafts } from '../state/stored-drafts';
import { App } from './app';

/** Asks the host for the start data. */
export async function askHost(): Promise<DesktopBootstrap> {
  const answer = await desktop.bootstrap();
  recoverDrafts(answer.unsent);
  noteServer(answer.isServerStarting);
  return answer;
}

interface Props {
  /** The start data, which the page asked for before it drew anything. */
  asked: Promise<DesktopBootstrap>;
  /** The same, where it has come already. */
  answer: DesktopBootstrap | null;
}

/**
 * Draws the page once its start data is there, and asks the host again where that failed. The first screen is drawn,
 * and loads, under the opening picture; it takes no input until both are done.
 */
export function Bootstrap({ asked, answer }: Props) {
  const [boot, setBoot] = useState(answer);
  const [revealed, setRevealed] = useState(() => !hasGraphicsCard());
  const [error, setError] = useState('');
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt makes one call
  useEffect(() => {
    let superseded = false;
    (attempt === 0 ? asked : askHost()).then(
      (data) => superseded || setBoot(data),
      (failure) => superseded || setError(failureText(failure, 'Could not start Nuvra')),
    );
    return () => {
      superseded = true;
    };
  }, [attempt]);

  const retry = () => {
    setError('');
    setAttempt((count) => count + 1);
  };

  const starting = !boot || !revealed;
  useLayoutEffect(() => takesInput.set(!starting), [starting]);
  // The benchmark of the start reads when the first frame that takes input was drawn.
  useEffect(() => {
    if (starting) return;
    const frame = requestAnimationFrame(() => setTimeout(() => performance.mark('takes-input')));
    return () => cancelAnimationFrame(frame);
  }, [starting]);

  return (
    <>
      {boot && (
        <div inert={starting}>
          <App boot={boot} />
        </div>
      )}
      {starting && (
        <div className="fixed inset-0 z-(--z-start) flex flex-col bg-page">
          <NuvraLoading
            startup
            message={error ? 'Nuvra couldn’t start' : 'Starting Nuvra…'}
            onComplete={() => setRevealed(true)}
          />
          {error && (
            <div role="alert" className="flex flex-col items-center gap-3 px-6 pb-12 text-center">
              <p className="max-w-120 break-words text-danger-text">{error}</p>
              <Button onClick={retry}>Try again</Button>
            </div>
          )}
        </div>
      )}
    </>
  );
}
