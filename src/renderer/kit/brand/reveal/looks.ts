/** Times are seconds of the animation; sizes are relative to the tile, but for its own. */
const LIGHT = {
  /** In pixels. */
  tileSize: 256,
  logoScale: 0.7,
  /** What the logo shrinks by when the glass lets it go. */
  finalScale: 0.69,
  logoOffset: [0, 0] as readonly [number, number],
  /** An opaque plate lies behind the logo. */
  iconPlate: false,
  /** The glass stays at the end. */
  keepPlate: false,
  originalColors: false,

  // The glass.
  opticalDepth: 1.1,
  dispersion: 1.7,
  colorBleed: 1.25,
  doubleBevel: 1,
  bevelWidth: 0.14,
  /** The exponent of the tile's superellipse. */
  corner: 4.8,
  cornerPull: 2.1,
  cornerWidth: 2.2,
  cornerFocus: 0.58,
  edgeSmear: 2.85,
  stretch: 0,
  tilt: 0.35,
  bulge: 1,
  specular: 1,
  halo: 0,
  shadow: 1,
  ripple: 1,

  // The motion.
  bounce: 0,
  /** The period of the spring by which the plate grows. */
  response: 0.42,
  startSize: 0.2,
  startZoom: 2.6,
  /** How long the logo takes to shrink to its size. */
  glide: 2.3,
  /** When the glass lets the logo go. */
  present: 2.4,
  drift: 0.12,
  swell: 0.5,
  focus: 1,
  sheen: 1,
  lightTurn: 0.9,
  /** Real seconds for which the end stands before a loop begins again. */
  hold: 1,

  background: '#e9e9eb',
  plateColor: '#ffffff',
  logoColor: '#0e1428',
};

export type RevealSettings = typeof LIGHT;

export const LOOKS: Record<'light' | 'dark', RevealSettings> = {
  light: LIGHT,
  dark: {
    ...LIGHT,
    logoScale: 0.72,
    finalScale: 1,
    iconPlate: true,
    opticalDepth: 0.75,
    dispersion: 0.9,
    colorBleed: 0.45,
    bevelWidth: 0.22,
    corner: 5,
    cornerPull: 1.4,
    cornerWidth: 1.2,
    cornerFocus: 0.4,
    edgeSmear: 1.2,
    tilt: 0,
    halo: 1,
    shadow: 0,
    ripple: 0.5,
    startZoom: 1.6,
    drift: 0.05,
    background: '#000000',
    plateColor: '#05070b',
    logoColor: '#ffffff',
  },
};
