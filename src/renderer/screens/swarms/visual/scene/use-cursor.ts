import { type ThreeEvent, useThree } from '@react-three/fiber';

/** The handlers with which an object shows a cursor while it is the nearest under the pointer. */
export function useCursor(cursor: 'grab' | 'pointer') {
  const { style } = useThree((state) => state.gl.domElement);
  return {
    onPointerMove: (event: ThreeEvent<PointerEvent>) => {
      event.stopPropagation();
      style.cursor = cursor;
    },
    onPointerOut: () => {
      style.cursor = '';
    },
  };
}
