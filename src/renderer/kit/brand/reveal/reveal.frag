#version 300 es
// A tile of glass over the logo. Positions are in tile units: the whole tile spans -1 to 1, and y points up.
precision highp float;

uniform sampler2D uSdf, uCol;
uniform vec2 uCenter, uLogoOff;
uniform vec3 uBg, uPlateCol, uLogoCol;
uniform float uTile, uTexSize, uBoxFrac;
// The logo.
uniform float uLogoHalf, uBold, uBlur, uBare, uUseColor;
// The plate's shape.
uniform float uPlateScale, uShapeN, uCornerN, uPlateAlpha, uBevelW, uDouble, uDrop, uDissolve, uKeep, uIconPlate;
// Refraction.
uniform float uOptics, uDome, uPinch, uTilt, uReach, uCornerPull, uStreak, uWiden, uSlab, uEtaSpread, uDisp, uFaceDisp;
uniform float uFocus, uFocusK, uFocusSplit, uRimLine, uCornerOn, uGlow, uVivid, uFrost;
// Light.
uniform float uRim, uSpec, uSheen, uSweep, uLightAng, uLightScene, uLightGlass;
// Around the plate.
uniform float uHalo, uShadow, uGhost, uRipR, uRipA;

out vec4 color;

const float HALF_PI = 1.57079633;
const float DIAGONAL = 0.70710678;
const int WAVELENGTHS = 20;
const vec3 WHITE = vec3(1.0);

float square(float x) { return x * x; }
float gauss(float x, float centre, float width) { return exp(-square(x - centre) / (2.0 * width * width)); }
float luma(vec3 c) { return dot(c, vec3(0.2126, 0.7152, 0.0722)); }
vec2 rotate(vec2 v, float a) { return vec2(v.x * cos(a) - v.y * sin(a), v.x * sin(a) + v.y * cos(a)); }
vec3 lifted(vec3 c, float isLight) { return mix(c + 0.06, mix(c, WHITE, 0.55), isLight); }
vec2 direction(vec2 v) { return v / max(length(v), 1e-12); }
vec3 straight(vec4 c) { return c.rgb / max(c.a, 1e-4); }

// The logo's colour and coverage at a point.
vec4 logoAt(vec2 q, float blur, float edge) {
  float k = 0.5 * uBoxFrac / uLogoHalf;
  vec2 uv = 0.5 + (q - uLogoOff) * vec2(k, -k);
  float w = 0.75 * edge + blur;
  float coverage = 1.0 - smoothstep(-w, w, textureLod(uSdf, uv, 0.0).r / k - uBold * uLogoHalf);
  if (uUseColor <= 0.5) return vec4(uLogoCol, coverage);
  // At the edge the fine levels hold little alpha, and the coarser ones lend their colour.
  float level = log2(max(1.0, w * k * uTexSize));
  vec4 fine = textureLod(uCol, uv, level);
  vec4 coarse = textureLod(uCol, uv, level + 3.0);
  vec3 own = mix(straight(textureLod(uCol, uv, 7.0)), straight(coarse), smoothstep(0.0, 0.06, coarse.a));
  return vec4(mix(own, straight(fine), smoothstep(0.02, 0.3, fine.a)), coverage);
}

// A superellipse as seen from a point.
struct Plate {
  float norm; // 1 on the contour
  vec2 gradient;
  vec2 normal;
  float dist; // negative inside
  float radius; // of the contour's curvature
};

Plate plateAt(vec2 p, float scale, float n) {
  vec2 a = max(abs(p) / scale, 1e-6);
  float g = pow(pow(a.x, n) + pow(a.y, n), 1.0 / n);
  vec2 slope = pow(a / g, vec2(n - 1.0));
  vec2 gradient = sign(p) * slope;
  vec2 a1 = pow(max(a, 1e-4), vec2(n - 1.0));
  vec2 a2 = pow(max(a, 1e-4), vec2(n - 2.0));
  vec2 unit = a1 / length(a1);
  float curvature = (n - 1.0) * (a2.x * unit.y * unit.y + a2.y * unit.x * unit.x) / length(a1);
  return Plate(g, gradient, direction(gradient), (g - 1.0) / length(slope) * scale, scale / max(curvature, 1e-3));
}

// How the glass bends the view at a pixel.
struct Lens {
  float depth; // 0 at the edge, 1 where the bevel meets the face
  float width;
  float radius;
  vec2 outward;
  float pull;
  float dome;
  float pinch;
  float corner;
  float diagonalNormal;
};

Lens lensAt(vec2 p, Plate plate) {
  float diagonal = 4.0 * square(p.x * p.y) / max(square(dot(p, p)), 1e-12);
  float tilt = mix(1.0 - uTilt, 1.0, smoothstep(-0.02, 0.02, p.x * p.y));
  float rim = min(square(plate.norm), 1.0);
  Lens lens;
  lens.diagonalNormal = smoothstep(0.1, 0.9, 4.0 * square(plate.normal.x * plate.normal.y));
  lens.corner = tilt * max(lens.diagonalNormal, smoothstep(0.15, 0.75, diagonal)) * uCornerOn;
  lens.pinch = uPinch * rim * square(diagonal) * tilt;
  lens.dome = uDome * (1.0 - rim) + lens.pinch;
  lens.outward = direction(mix(plate.normal, direction(p), 0.2));
  lens.pull = 1.0 + 0.4 * max(uCornerPull - 1.0, 0.0) * lens.corner;
  lens.width = max(uReach, 0.004) * (1.0 + uWiden * lens.corner);
  lens.depth = clamp(-plate.dist / lens.width, 0.0, 1.0);
  lens.radius = plate.radius;
  return lens;
}

// Snell's law through a bevel that is a quarter circle.
vec2 refracted(Lens lens, vec2 p, float eta, float dome) {
  float u = clamp(1.0 - lens.depth, 0.0, 0.995);
  float thickness = uSlab + lens.width * sqrt(1.0 - u * u);
  float shift = lens.pull * thickness * tan(asin(u) - asin(u / eta));
  shift /= 1.0 + shift / (6.0 * lens.radius);
  return p - (lens.outward * shift + p * dome) * uOptics;
}

// The logo over `back`, each wavelength bent by itself.
vec3 spectrum(vec2 p, Plate plate, Lens lens, vec3 back, float bevel, float blur, float footprint) {
  float nearEdge = 1.0 - lens.depth;
  float smear = 0.35 * uStreak * bevel * mix(0.15, 1.0, lens.diagonalNormal) * pow(nearEdge, 1.5) * uOptics;
  vec2 tangent = vec2(-plate.normal.y, plate.normal.x);
  vec2 focus = sign(p) * (pow(0.5, 1.0 / uShapeN) - DIAGONAL * uFocus) * uPlateScale;
  float face = smoothstep(0.7, 1.0, lens.depth) * uOptics;
  vec3 sum = vec3(0.0);
  vec3 weights = vec3(0.0);
  for (int i = 0; i < WAVELENGTHS; i++) {
    float lambda = (float(i) + 0.5) / float(WAVELENGTHS);
    float c = uDisp * (1.0 - 2.0 * lambda);
    vec2 start = p + tangent * smear * 2.0 * (fract(0.618034 * float(i) + 0.31) - 0.5);
    vec2 q = refracted(lens, start, 1.5 + uEtaSpread * c, lens.dome + 0.3 * c * lens.pinch);
    // With a strong dispersion the line's width falls below zero, where smoothstep is undefined.
    float toFocus = pow(nearEdge, uFocusK) * smoothstep(0.0, max(uRimLine * (1.0 + 0.6 * c), 1e-4), lens.depth);
    vec2 pulled = mix(start, focus - sign(p) * DIAGONAL * uFocusSplit * c * uPlateScale, toFocus);
    q = mix(q, pulled, lens.corner * uOptics);
    q *= 1.0 + uFaceDisp * (lambda > 0.5 ? c : 0.5 * c) * face;
    vec4 logo = logoAt(q, blur + 0.12 * smear + 0.5 * uFaceDisp * max(c, 0.0) * face, footprint);
    vec3 weight = vec3(
      gauss(lambda, 0.34, 0.2) + 0.08 * gauss(lambda, 0.93, 0.05),
      gauss(lambda, 0.58, 0.1),
      gauss(lambda, 0.8, 0.11)
    );
    sum += mix(back, logo.rgb, logo.a) * weight;
    weights += weight;
  }
  return sum / weights;
}

vec3 lightGlass(vec3 seen, Plate plate, float amount) {
  float s = -plate.dist / uPlateScale;
  float facing = smoothstep(-0.85, 0.5, dot(plate.normal, rotate(vec2(0.5, 0.866), uLightAng)));
  float tileBand = smoothstep(-0.006, 0.016, s) * (1.0 - smoothstep(0.075, 0.097, s));
  float discBand = (1.0 - smoothstep(0.06, 0.13, s)) * smoothstep(0.0, 0.004, s);
  float glow = mix(0.32 * tileBand, 0.75 * discBand, uDrop) * smoothstep(0.35, 0.85, luma(seen));
  float line = gauss(s, 0.005, 0.0045);
  float lip = gauss(s, 0.15, 0.007) * uDouble * (1.0 - uDrop);
  vec3 c = mix(seen, WHITE, glow * amount);
  c += (0.075 * facing * line + 0.06 * (0.4 + 0.6 * facing) * lip) * uSpec * amount;
  c *= 1.0 - 0.05 * (1.0 - facing) * line * amount * (1.0 - uDrop);
  return mix(c, WHITE, 0.55 * uDrop * amount * line);
}

// `y` is 1 at the edge and 0 on the face.
vec3 darkGlass(vec3 seen, Plate plate, float bevel, float y, float amount) {
  float s = -plate.dist;
  float slope = min(pow(y, 1.6) * pow(max(1.0 - pow(y, 2.6), 1e-4), 1.0 / 2.6 - 1.0), 25.0);
  // A second, inner step of the bevel.
  float t = (s - 0.62 * bevel) / (0.22 * bevel);
  if (abs(t) <= 0.999) slope += 0.16 * uDouble * 0.5 * cos(t * HALF_PI) * HALF_PI / 0.22;
  vec2 dome = plate.norm < 1.0 ? -2.0 * uDome * plate.norm * plate.gradient : vec2(0.0);
  vec3 normal = normalize(vec3(slope * plate.normal - dome, 1.0));

  vec3 rimColor = mix(vec3(0.80, 0.87, 0.97), WHITE, uLightGlass);
  float fresnel = pow(max(1.0 - normal.z, 0.0), 1.5);
  float side = dot(plate.normal, rotate(normalize(vec2(-0.62, 0.78)), uLightAng));
  vec3 rim = rimColor * fresnel * (0.35 + 0.65 * max(side, -0.8 * side)) * 0.65 * uRim;
  vec3 halfway = normalize(normalize(vec3(-0.45, 0.6, 0.66)) + vec3(0.0, 0.0, 1.0));
  float specular = pow(max(dot(normal, halfway), 0.0), 140.0) * 0.8 * smoothstep(0.0, 0.25, y);
  vec3 c = seen * (1.0 - 0.25 * fresnel) + (rim + specular) * uSpec * amount;
  return mix(c, rimColor, 0.4 * uDrop * uSpec * (1.0 - smoothstep(0.0, 0.1 * uPlateScale, s)));
}

vec3 glassAt(vec2 p, Plate plate, Lens lens, float blur, float footprint) {
  float bevel = max(uBevelW, 0.004) * uPlateScale;
  float y = 1.0 - clamp(-plate.dist / bevel, 0.0, 1.0);
  vec3 back = mix(uBg, uPlateCol, uIconPlate);

  vec3 seen = spectrum(p, plate, lens, back, bevel, blur, footprint);
  seen = clamp(luma(seen) + (seen - luma(seen)) * (1.0 + uVivid * uOptics), 0.0, 1.0);
  float bright = smoothstep(0.25, 0.75, luma(seen));
  seen = mix(seen, lifted(back, uLightGlass), 0.45 * uFrost * mix(1.0 - bright, bright, uLightGlass));

  float amount = pow(max(1.0 - uDissolve, 0.0), 1.5);
  vec3 glass = uLightGlass > 0.5 ? lightGlass(seen, plate, amount) : darkGlass(seen, plate, bevel, y, amount);
  float band = dot(p / uPlateScale, vec2(0.8, 0.6)) - uSweep;
  float sheen = uSheen * amount * exp(-band * band / 0.03) * (0.55 + 0.45 * y);
  return mix(glass, WHITE, sheen * mix(0.22, 0.42, uLightGlass));
}

// The background with the flash of the tile to come, the ripple, the shadow and the halo.
vec3 surroundings(vec2 p, Plate plate) {
  vec3 c = uBg;
  if (uGhost > 0.001) {
    float ghost = plateAt(p, 1.0, uCornerN).dist;
    c = mix(c, lifted(uBg, uLightScene), uGhost * 0.12 * (1.0 - smoothstep(-0.16, 0.14, ghost)));
    if (ghost > 0.0) c *= 1.0 - 0.03 * uGhost * exp(-ghost / 0.12) * uLightScene;
  }
  if (uRipA > 0.001) {
    float ring = (plate.dist - (uRipR - 1.0) * uPlateScale) / 0.022;
    float facing = 0.55 + 0.45 * dot(plate.normal, normalize(vec2(-0.5, 0.8)));
    c += uRipA * exp(-ring * ring) * 0.04 * facing * mix(0.5, 1.0, uLightScene);
    c -= 0.016 * uRipA * exp(-square(ring - 1.6)) * uLightScene;
  }
  if (plate.dist <= 0.0) return c;
  float away = plate.dist / uPlateScale;
  c *= 1.0 - 0.03 * uShadow * exp(-square(away / 0.9));
  float halo = uHalo * (0.30 * exp(-away / 0.025) + 0.07 * exp(-away / 0.12));
  return mix(c, mix(vec3(0.62, 0.69, 0.80), WHITE, uLightScene), clamp(halo, 0.0, 1.0));
}

void main() {
  float pixel = 2.0 / uTile;
  vec2 p = (gl_FragCoord.xy - uCenter) * pixel;
  Plate plate = plateAt(p, uPlateScale, uShapeN);
  Lens lens = lensAt(p, plate);
  // Before any branch: derivatives need the neighbouring pixels to come the same way.
  vec2 centre = refracted(lens, p, 1.5, lens.dome);
  float footprint = max(max(length(dFdx(centre)), length(dFdy(centre))), 0.25 * pixel);

  vec3 layer = surroundings(p, plate);
  float soft = pixel + 0.8 * uBlur + 0.06 * uDissolve * (1.0 - uKeep) * uPlateScale;
  if (plate.dist < soft) {
    float glow = min(uGlow * uOptics * (1.0 - lens.depth) * footprint / pixel, 0.04);
    vec3 glass = glassAt(p, plate, lens, uBlur + 0.05 * length(centre - p) + glow, footprint);
    layer = mix(layer, glass, clamp(0.5 - plate.dist / soft, 0.0, 1.0));
  }

  vec4 logo = logoAt(p, uBlur, pixel);
  vec3 plain = mix(uBg, logo.rgb, logo.a * uBare);
  float dither = fract(sin(dot(gl_FragCoord.xy, vec2(12.9898, 78.233))) * 43758.5453) - 0.5;
  color = vec4(mix(plain, layer, uPlateAlpha) + dither / 255.0, 1.0);
}
