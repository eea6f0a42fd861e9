import { useEffect, useEffectEvent, useState } from 'react';
import { failureText } from './resource';

interface Made<T> {
  blob: Blob;
  data?: T;
  error?: string;
}

/** What is made of the caller's current blob, or the sentence of why it can't be. */
export function useOfBlob<T>(
  blob: Blob | null | undefined,
  make: (blob: Blob) => Promise<T>,
  failure: string,
): { data?: T; error?: string } {
  const [made, setMade] = useState<Made<T>>();
  const latestMake = useEffectEvent(make);
  useEffect(() => {
    if (!blob) return;
    let overtaken = false;
    latestMake(blob).then(
      (data) => overtaken || setMade({ blob, data }),
      (error) => overtaken || setMade({ blob, error: failureText(error, failure) }),
    );
    return () => {
      overtaken = true;
    };
  }, [blob, failure]);
  return made && made.blob === blob ? made : {};
}
