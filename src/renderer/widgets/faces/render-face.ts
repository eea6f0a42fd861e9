import type { AgentFaceConfig } from '../../../common/rooms';
import { lookUp } from '../../lib/look-up';
import { AGENT_FACE_COLORS, AGENT_FACE_FRAMES, type FaceOutline, hashId } from './face-tables';

export interface FaceOptions {
  /** The agent is at work: three running lights in place of its sensors. */
  working?: boolean;
  /** A dark tile under the face. */
  background?: boolean;
  /** The eyes look around. */
  track?: boolean;
}

const n = (value: number) => String(Number(value.toFixed(2)));

const dot = (x: number, y: number, r: number, more = '') => `<circle cx="${n(x)}" cy="${n(y)}" r="${n(r)}"${more}/>`;
const bar = (x: number, y: number, width: number, height: number, rx: number, more = '') =>
  `<rect x="${n(x)}" y="${n(y)}" width="${n(width)}" height="${n(height)}" rx="${n(rx)}"${more}/>`;
const light = (x: number, y: number, r: number, delay = 0, more = '') =>
  dot(x, y, r, ` class="pulse"${delay ? ` style="animation-delay:${delay}s"` : ''}${more}`);
const blink = (parts: string, more = '') => `<g class="blink"${more}>${parts}</g>`;
const both = (part: (side: -1 | 1) => string) => part(-1) + part(1);

function sensors(sen: string, [x, y, w, h]: FaceOutline['s'], glow: string, working: boolean): string {
  const cx = x + w / 2;
  const cy = y + h / 2;
  const line = (width: number) => ` fill="none" stroke="${glow}" stroke-width="${width}"`;
  if (working) {
    return [-1, 0, 1]
      .map((place, i) => dot(cx + place * w * 0.2, cy, h * 0.11, ` class="ld" style="animation-delay:${n(i * 0.18)}s"`))
      .join('');
  }
  switch (sen) {
    case 'dual': {
      const width = w * 0.15;
      const height = h * 0.44;
      return blink(both((s) => bar(cx + s * w * 0.2 - width / 2, cy - height / 2, width, height, width / 2.6)));
    }
    case 'mono':
      return dot(cx, cy, h * 0.33, `${line(2.2)} opacity=".55"`) + blink(dot(cx, cy, h * 0.33 * 0.48));
    case 'bar': {
      const strip = (width: number, more = '') => bar(cx - width / 2, cy - h * 0.11, width, h * 0.22, h * 0.11, more);
      return strip(w * 0.72, ' opacity=".25"') + blink(strip(w * 0.24));
    }
    case 'matrix': {
      const steps = [-1, 0, 1];
      const grid = (at: number) =>
        steps
          .flatMap((row) =>
            steps.map((column) =>
              dot(at + column * h * 0.17, cy + row * h * 0.17, h * 0.055, row && column ? ' opacity=".3"' : ''),
            ),
          )
          .join('');
      return `<g class="flick">${blink(both((s) => grid(cx + s * w * 0.22)))}</g>`;
    }
    case 'slits': {
      const width = w * 0.27;
      const height = h * 0.13;
      return blink(
        both((s) =>
          bar(
            s < 0 ? cx - w * 0.06 - width : cx + w * 0.06,
            cy - height / 2,
            width,
            height,
            height / 2,
            ` transform="rotate(${-6 * s} ${n(cx + s * w * 0.2)} ${n(cy)})"`,
          ),
        ),
      );
    }
    case 'ring': {
      const r = h * 0.22;
      return blink(both((s) => dot(cx + s * w * 0.21, cy, r, line(2.4)) + dot(cx + s * w * 0.21, cy, r * 0.3)));
    }
    case 'tri':
      return blink([-1, 0, 1].map((place) => dot(cx + place * w * 0.22, cy, h * (place ? 0.1 : 0.15))).join(''));
    case 'chevron': {
      const a = h * 0.2;
      const arrow = (s: -1 | 1) =>
        `<path d="M${n(cx + s * w * 0.32)} ${n(cy - a)}l${n(-s * 1.1 * a)} ${n(a)} ${n(s * 1.1 * a)} ${n(a)}"/>`;
      return blink(both(arrow), `${line(2.8)} stroke-linecap="round" stroke-linejoin="round"`);
    }
    default:
      return '';
  }
}

interface DetailParts {
  behind?: string;
  front?: string;
}

function detail(
  det: string,
  { s: [, y, , h], t }: FaceOutline,
  glow: string,
  dark: string,
  glowing: string,
): DetailParts {
  const stem = ` fill="none" stroke="${dark}" stroke-width="3" stroke-linecap="round"`;
  const lights = (parts: string) => `<g fill="${glow}">${parts}</g>`;
  switch (det) {
    case 'antenna':
      return { front: `<path d="M50 ${t}v-11"${stem}/>${lights(light(50, t - 13, 4, 0, glowing))}` };
    case 'twin':
      return {
        front: `<path d="M40 ${t + 2}l-7-12M60 ${t + 2}l7-12"${stem}/>${lights(light(32, t - 11, 3) + light(68, t - 11, 3, 0.9))}`,
      };
    case 'ears':
      return {
        behind: `<g fill="${dark}">${bar(4, 42, 11, 22, 4)}${bar(85, 42, 11, 22, 4)}</g>${lights(light(9.5, 53, 2) + light(90.5, 53, 2, 0.9))}`,
      };
    case 'fin':
      return { behind: `<path d="M42 ${t + 4}Q50 ${t - 16} 58 ${t + 4}z" fill="${dark}"/>` };
    case 'halo':
      return {
        front: `<ellipse class="pulse" cx="50" cy="${t - 8}" rx="22" ry="4.5" fill="none" stroke="${glow}" stroke-width="2.4"${glowing}/>`,
      };
    case 'vents':
      return {
        front: `<g fill="${dark}" opacity=".85">${[38, 47, 56].map((x) => bar(x, y + h + 7, 6, 2.6, 1.3)).join('')}</g>`,
      };
    case 'array':
      return { front: lights([0, 1, 2].map((i) => light(40 + i * 10, t + 5.5, 1.9, i * 0.3)).join('')) };
    default:
      return {};
  }
}

/**
 * The drawing of a face as SVG. `id` is the drawn instance's own: letters, digits, "_" and "-" that no other face of the
 * page has. It keeps the gradients apart and sets where the animation stands, so that faces don't move in step.
 */
export function renderFace(
  face: AgentFaceConfig,
  size: number,
  id: string,
  { working = false, background = false, track = false }: FaceOptions = {},
): string {
  const [glow, top, bottom] = lookUp(AGENT_FACE_COLORS, face.color) ?? AGENT_FACE_COLORS.silver;
  const outline = lookUp(AGENT_FACE_FRAMES, face.frame) ?? AGENT_FACE_FRAMES.visor;
  const [x, y, w, h, r] = outline.s;
  const phase = ` style="animation-delay:-${((hashId(id) * 0.37) % 4).toFixed(2)}s"`;
  const glowing = ` filter="url(#g${id})"`;
  const { behind = '', front = '' } = detail(face.det, outline, glow, bottom, glowing);
  const screen = (more: string) => bar(x, y, w, h, r, more);

  return `<svg class="${track ? 'track' : ''}" width="${size}" height="${size}" viewBox="0 0 100 100" style="display:block;margin:auto;overflow:visible" aria-hidden="true"><defs>\
<linearGradient id="s${id}" x1="0" y1="0" x2="0" y2="1"><stop stop-color="${top}"/><stop offset="1" stop-color="${bottom}"/></linearGradient>\
<linearGradient id="h${id}" x1="0" y1="0" x2="0" y2="1"><stop stop-color="#fff" stop-opacity=".35"/><stop offset=".5" stop-color="#fff" stop-opacity="0"/></linearGradient>\
<radialGradient id="sc${id}" cx=".5" cy=".3" r=".9"><stop stop-color="#1b1d24"/><stop offset="1" stop-color="#050608"/></radialGradient>\
<filter id="g${id}" x="-50%" y="-50%" width="200%" height="200%"><feGaussianBlur stdDeviation="1.6"/><feMerge><feMergeNode/><feMergeNode in="SourceGraphic"/></feMerge></filter>\
<clipPath id="c${id}">${screen('')}</clipPath></defs>\
${background ? '<rect width="100" height="100" rx="28" fill="#1b1b1f"/>' : ''}\
<g transform="translate(50 53) scale(.8) translate(-50 -50)"><g class="float"${phase}>${behind}\
<g fill="url(#s${id})">${outline.shape}</g><g fill="url(#h${id})">${outline.shape}</g>\
${screen(` fill="url(#sc${id})" stroke="#000" stroke-opacity=".35"`)}\
<g clip-path="url(#c${id})"><g class="sweep"${phase}>${bar(x + w / 2 - 6, y, 10, h, 0, ` fill="${glow}" opacity=".08" transform="skewX(-18)"`)}</g>\
<g class="eyes"><g class="scan"${phase}${glowing} fill="${glow}">${sensors(face.sen, outline.s, glow, working)}</g></g></g>${front}</g></g></svg>`;
}
