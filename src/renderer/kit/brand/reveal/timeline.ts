import { clamp, lerp, smoothstep } from '../../../lib/curves';
import type { RevealSettings } from './looks';

/** From the moment when the glass lets go to the end. */
const TAIL = 1.1;

export const endOf = ({ present }: RevealSettings): number => present + TAIL;

const smooth = (from: number, to: number, x: number) => smoothstep((x - from) / (to - from));

function smoother(from: number, to: number, x: number): number {
  const t = clamp((x - from) / (to - from));
  return t ** 3 * (t * (6 * t - 15) + 10);
}

/** How a spring with that period follows a step from 0 to 1. */
function spring(t: number, response: number, damping = 1): number {
  if (t <= 0) return 0;
  const w = (2 * Math.PI) / response;
  if (damping >= 1) return 1 - Math.exp(-w * t) * (1 + w * t);
  const wd = w * Math.sqrt(1 - damping ** 2);
  return 1 - Math.exp(-damping * w * t) * (Math.cos(wd * t) + ((damping * w) / wd) * Math.sin(wd * t));
}

const reachCache = new Map<string, number>();

export function timeToReach(level: number, response: number, damping: number): number {
  const key = `${level} ${response} ${damping}`;
  const cached = reachCache.get(key);
  if (cached !== undefined) return cached;
  let [low, high] = [0, 3];
  for (let step = 0; step < 40; step++) {
    const middle = (low + high) / 2;
    if (spring(middle, response, damping) >= level) high = middle;
    else low = middle;
  }
  reachCache.set(key, high);
  return high;
}

type Rgb = readonly [number, number, number];

function hexToRgb(color: string): Rgb {
  const digits = color.replace('#', '');
  const value = Number.parseInt((digits.length === 3 ? digits.replace(/./g, '$&$&') : digits).slice(0, 6), 16) || 0;
  return [(value >> 16) / 255, ((value >> 8) & 255) / 255, (value & 255) / 255];
}

const luminance = ([red, green, blue]: Rgb) => 0.2126 * red + 0.7152 * green + 0.0722 * blue;
const isLight = (color: string) => Number(luminance(hexToRgb(color)) > 0.5);

/** The uniforms that stay the same all the way. */
const material = (look: RevealSettings) => ({
  uCornerN: look.corner,
  uKeep: Number(look.keepPlate),
  uSheen: look.sheen,
  uTilt: look.tilt,
  uCornerPull: look.cornerPull,
  uStreak: look.edgeSmear,
  uWiden: look.cornerWidth,
  uSlab: 0.3 * look.opticalDepth,
  uEtaSpread: 0.06,
  uFocus: look.cornerFocus,
  uFocusK: 1,
  uFocusSplit: 0.056 * look.colorBleed,
  uRimLine: 0.09,
  uGlow: 0.012 * look.colorBleed,
  uFaceDisp: 0.012 * look.dispersion,
  uVivid: 0.85,
  uDisp: look.dispersion,
  uDouble: look.doubleBevel,
  uSpec: look.specular,
  uIconPlate: Number(look.iconPlate),
  uUseColor: Number(look.originalColors),
  uLightScene: isLight(look.background),
  uLightGlass: isLight(look.iconPlate ? look.plateColor : look.background),
  uBg: hexToRgb(look.background),
  uPlateCol: hexToRgb(look.plateColor),
  uLogoCol: hexToRgb(look.logoColor),
});

export type RevealFrame = ReturnType<typeof frameAt>;

/**
 * The shader's uniforms at a moment. A drop of glass springs up over the enlarged logo, sends out a ripple and becomes
 * a tile; a sheen crosses it, and it dissolves. `outro` fades the end out before a loop begins again.
 */
export function frameAt(time: number, look: RevealSettings, outro = 0) {
  const { present, response } = look;
  const keep = Number(look.keepPlate);
  const damping = 1 - look.bounce;
  const grow = spring(time + 0.01, response, damping);
  const sinceRipple = Math.max(0, time - (timeToReach(0.85, response, damping) - 0.01));
  const morph = spring(time - (timeToReach(0.92, response, damping) - 0.01), 0.4);
  const drop = 1 - smooth(0.05, 1, morph);
  const zoomIn = 0.25 * spring(time, 0.7) + 0.75 * smoother(0, look.glide, time);
  const release = spring(time - present - 0.05, 0.65);
  const view =
    lerp(look.startZoom, 1, zoomIn) *
    (1 - 0.045 * spring(time - 0.5, 2.4)) *
    lerp(1, look.finalScale, spring(time - present, 0.95)) *
    (1 - 0.06 * outro);
  const band = lerp(look.bevelWidth, Math.max(look.bevelWidth, 0.4), drop);
  const plateScale =
    lerp(look.startSize, 1, grow) *
    (1 + look.drift * spring(time - 0.3, 2.2)) *
    (keep ? 1 - 0.03 * release - 0.06 * outro : 1 + 0.14 * release);

  return {
    ...material(look),
    uPlateScale: plateScale,
    uShapeN: lerp(2, look.corner, morph),
    uOptics: 1 - smooth(0.55, 1, release),
    uPlateAlpha: smooth(0, 0.08, time) * (1 - (keep ? outro : smooth(0.45, 1, release))),
    uLogoHalf: look.logoScale * view,
    uLogoOff: look.logoOffset.map((offset) => offset * view),
    uSweep: lerp(-1.6, 1.6, smoother(0.9, present - 0.1, time)),
    uLightAng: look.lightTurn * smoother(0.4, present + 0.4, time),
    uBold: 0.03 * look.swell * (1 - zoomIn),
    uBlur: 0.05 * look.focus * (1 - smooth(0.3, 0.95, grow)) + 0.03 * outro,
    uFrost: look.focus * (1 - smooth(0.5, 0.95, grow)),
    uPinch: 0.38 * look.stretch * smooth(0.1, 0.9, morph) * smooth(0.75, 0.97, zoomIn),
    uDome: 0.15 * look.bulge * (1 - smooth(0.4, 0.95, grow)),
    uDrop: drop,
    uRim: 1 + 0.8 * drop,
    uHalo: look.halo * (0.5 + 0.5 * drop) * (1 - keep * release),
    uShadow: look.shadow * Math.max(smooth(0.45, 0.8, grow) * (1 - smooth(0, 0.6, morph)), 0.8 * keep * release),
    uGhost: smooth(0, 0.03, time) * (1 - smooth(0.04, 0.08, time)),
    uRipR: 1 + 0.9 * sinceRipple,
    uRipA: look.ripple * smooth(0, 0.06, sinceRipple) * Math.exp(-sinceRipple / 0.6),
    uBare: (1 - keep) * smooth(present - 0.25, present, time) * (1 - outro),
    uReach: band * plateScale,
    uCornerOn: smooth(0.35, 1, morph),
    uDissolve: release,
    uBevelW: band * (1 - release),
  };
}
