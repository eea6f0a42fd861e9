import { useFrame, useThree } from '@react-three/fiber';
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { type Camera, MathUtils, Vector3 } from 'three';
import { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import { prefersStillness } from '../../../../lib/slow-clock';
import { smootherstep } from '../space';
import { CAMERA_TARGET, DEFAULT_ZOOM, flightKey, ISO_OFFSET, type SceneFocus } from './scene-focus';

const MIN_FLIGHT_MS = 280;
/** A replay shows its floor left of the middle: the newcomer stands at the right end, where its drawer opens. */
const REPLAY_SHIFT = 0.2;

/** The one set of orbit controls, and whether a dragged plane has the pointer in its place. */
export interface Orbit {
  controls: OrbitControls | null;
  isDragging: boolean;
}

interface View {
  position: Vector3;
  target: Vector3;
  zoom: number;
  /** How far the picture is moved to the left, as a share of its width. */
  shift: number;
}

function createControls(camera: Camera, canvas: HTMLElement): OrbitControls {
  const controls = new OrbitControls(camera, canvas);
  controls.zoomSpeed = 1.35;
  controls.minZoom = 4;
  controls.maxZoom = 280;
  controls.maxPolarAngle = Math.PI / 2.05;
  controls.enableDamping = true;
  controls.dampingFactor = 0.08;
  controls.target.set(...CAMERA_TARGET);
  controls.update();
  return controls;
}

/** Uses up what is left of an orbit's momentum, which would else carry the camera on after a flight. */
function dropMomentum(controls: OrbitControls): void {
  controls.enableDamping = false;
  controls.update();
  controls.enableDamping = true;
}

function viewOf(focus: SceneFocus | null): View {
  const target = new Vector3(...(focus?.target ?? CAMERA_TARGET));
  const position = new Vector3(...ISO_OFFSET).add(target);
  return { position, target, zoom: focus?.zoom ?? DEFAULT_ZOOM, shift: focus?.key ? REPLAY_SHIFT : 0 };
}

interface Props {
  focus: SceneFocus | null;
  orbit: RefObject<Orbit>;
  flightMs: number;
  /** A replay has the camera. */
  locked: boolean;
}

/** Flies the camera to each new focus, and leaves it to the person in between. */
export function CameraRig({ focus, orbit, flightMs, locked }: Props) {
  const camera = useThree((state) => state.camera);
  const canvas = useThree((state) => state.gl.domElement);
  const invalidate = useThree((state) => state.invalidate);
  const flight = useRef<{ from: View; to: View; startedAt: number; ms: number }>(null);

  // Before the first frame, which they aim.
  useLayoutEffect(() => {
    const controls = createControls(camera, canvas);
    controls.addEventListener('change', () => invalidate());
    orbit.current.controls = controls;
    return () => controls.dispose();
  }, [camera, canvas, invalidate, orbit]);

  const takeOff = useEffectEvent(() => {
    const controls = orbit.current.controls!;
    const { position, zoom, view } = camera;
    const from = { position: position.clone(), target: controls.target.clone(), zoom, shift: view?.offsetX ?? 0 };
    dropMomentum(controls);
    const ms = prefersStillness() ? 1 : Math.max(MIN_FLIGHT_MS, flightMs);
    flight.current = { from, to: viewOf(focus), startedAt: performance.now(), ms };
  });
  const key = flightKey(focus);
  const flownTo = useRef('');
  // biome-ignore lint/correctness/useExhaustiveDependencies: the next frame applies the lock
  useEffect(() => {
    if (flownTo.current !== key) takeOff();
    flownTo.current = key;
    invalidate();
  }, [key, locked, invalidate]);

  useFrame(() => {
    const { controls, isDragging } = orbit.current;
    if (!controls) return;
    if (flight.current) {
      const { from, to, startedAt, ms } = flight.current;
      const progress = (performance.now() - startedAt) / ms;
      const eased = smootherstep(progress);
      camera.position.lerpVectors(from.position, to.position, eased);
      controls.target.lerpVectors(from.target, to.target, eased);
      camera.zoom = MathUtils.lerp(from.zoom, to.zoom, eased);
      // It updates the projection too.
      camera.setViewOffset(1, 1, MathUtils.lerp(from.shift, to.shift, eased), 0, 1, 1);
      if (progress >= 1) flight.current = null;
      invalidate();
    }
    // It aims the camera at the target, so it runs also while the controls are off.
    controls.update();
    controls.enabled = !flight.current && !locked && !isDragging;
  });
  return null;
}
