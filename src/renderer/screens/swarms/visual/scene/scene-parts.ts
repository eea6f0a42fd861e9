import { useEffect } from 'react';

/** Turns a plane, a ring or a disc so that it lies on the ground. */
export const FLAT: [number, number, number] = [-Math.PI / 2, 0, 0];

/** The `raycast` of what the pointer goes through. */
export const noHit = () => {};

/** Frees a buffer or texture that was made by hand, once it is replaced or its object goes. */
export function useDisposed<T extends { dispose: () => void }>(resource: T): T {
  useEffect(() => () => resource.dispose(), [resource]);
  return resource;
}
