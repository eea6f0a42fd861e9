import { useEffect, useState } from 'react';
import { desktop } from '../api/platform';
import { Banner } from '../kit/banner';

/** Says why the app's own server can't start again, until it has. Over the page, whichever that is. */
export function ServerFailure({ initial }: { initial: string }) {
  const [reason, setReason] = useState(initial);
  useEffect(() => desktop.onServerFailure(setReason), []);
  if (!reason) return null;
  return (
    <div className="pointer-events-none fixed inset-x-0 top-4 z-(--z-toast) flex justify-center px-4">
      <div className="pointer-events-auto max-w-140 animate-rise rounded-md bg-raised shadow-pop">
        <Banner tone="danger">Nuvra’s server can’t start again. {reason}</Banner>
      </div>
    </div>
  );
}
