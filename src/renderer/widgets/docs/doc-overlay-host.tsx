import { type ReactNode, useCallback, useState } from 'react';
import { dynamic } from '../../kit/dynamic';
import { OpenDocContext } from '../../navigation/open-doc';

const DocOverlay = dynamic(async () => (await import('./doc-overlay')).DocOverlay, { loading: () => null });

/** Shows the docs that a page opens. One that is opened from a doc lies over it. */
export function DocOverlayHost({ children }: { children: ReactNode }) {
  const [stack, setStack] = useState<string[]>([]);
  const open = useCallback(
    (id: string | null) => setStack((ids) => (id === null ? [] : ids.at(-1) === id ? ids : [...ids, id])),
    [],
  );
  return (
    <OpenDocContext value={open}>
      {children}
      {stack.map((id, depth) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a stack changes only at its end, and may hold a doc twice
        <DocOverlay key={depth} docId={id} onClose={() => setStack((ids) => ids.slice(0, depth))} />
      ))}
    </OpenDocContext>
  );
}
