import { type ThreeEvent, useThree } from '@react-three/fiber';
import { type ReactNode, type RefObject, useEffect, useRef } from 'react';
import { type Camera, Plane, Raycaster, Vector2, Vector3 } from 'three';
import { addVec, type Vec3 } from '../space';
import type { Orbit } from './camera-rig';
import { useCursor } from './use-cursor';

/** In world units. A press that stays this near is a click. */
const CLICK_RADIUS = 0.12;

/** The ground through the point, or for a lift the wall that faces the camera. */
function dragPlane(point: Vector3, camera: Camera, isVertical: boolean): Plane {
  const normal = isVertical ? camera.getWorldDirection(new Vector3()).setY(0) : new Vector3(0, 1, 0);
  if (normal.lengthSq() < 1e-6) normal.set(1, 0, 0);
  return new Plane().setFromNormalAndCoplanarPoint(normal.normalize(), point);
}

function pointOn(plane: Plane, event: PointerEvent, canvas: HTMLElement, camera: Camera): Vector3 | null {
  const { left, top, width, height } = canvas.getBoundingClientRect();
  const pointer = new Vector2(((event.clientX - left) / width) * 2 - 1, 1 - ((event.clientY - top) / height) * 2);
  const raycaster = new Raycaster();
  raycaster.setFromCamera(pointer, camera);
  return raycaster.ray.intersectPlane(plane, new Vector3());
}

interface Props {
  offset: Vec3;
  onOffset: (offset: Vec3) => void;
  /** It was pressed and released without a drag. */
  onActivate: () => void;
  orbit: RefObject<Orbit>;
  children: ReactNode;
}

/** Holds a floor or the board with all that stands on it. A drag moves it over the ground, with Shift up and down. */
export function DraggablePlane({ offset, onOffset, onActivate, orbit, children }: Props) {
  const canvas = useThree((state) => state.gl.domElement);
  const invalidate = useThree((state) => state.invalidate);
  const cursor = useCursor('grab');
  const endDrag = useRef<() => void>(null);
  // A replay can take the floor away under the pointer.
  useEffect(() => () => endDrag.current?.(), []);

  const startDrag = (press: ThreeEvent<PointerEvent>) => {
    if (press.button !== 0 || orbit.current.isDragging) return;
    press.stopPropagation();
    const { point, camera, shiftKey: isVertical } = press;
    const plane = dragPlane(point, camera, isVertical);
    const listeners = new AbortController();
    let hasMoved = false;

    const move = (event: PointerEvent) => {
      const shift = pointOn(plane, event, canvas, camera)?.sub(point);
      if (!shift) return;
      hasMoved ||= shift.length() > CLICK_RADIUS;
      if (hasMoved) onOffset(addVec(offset, isVertical ? [0, shift.y, 0] : [shift.x, 0, shift.z]));
    };
    const end = () => {
      listeners.abort();
      endDrag.current = null;
      orbit.current.isDragging = false;
      canvas.classList.remove('cursor-grabbing!');
      invalidate();
    };
    const release = () => {
      end();
      if (!hasMoved) onActivate();
    };

    endDrag.current = end;
    orbit.current.isDragging = true;
    if (orbit.current.controls) orbit.current.controls.enabled = false;
    canvas.classList.add('cursor-grabbing!');
    // The canvas gets the rest of the drag wherever the pointer goes, also beside the plane and outside the window.
    canvas.setPointerCapture(press.pointerId);
    canvas.addEventListener('pointermove', move, listeners);
    canvas.addEventListener('pointerup', release, listeners);
    canvas.addEventListener('lostpointercapture', end, listeners);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: an object of the scene, not an element of the page
    <group position={offset} onPointerDown={startDrag} onClick={(event) => event.stopPropagation()} {...cursor}>
      {children}
    </group>
  );
}
