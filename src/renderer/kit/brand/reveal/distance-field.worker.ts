/*
 * Answers each message of pixels with their distance field, transferred instead of copied.
 */
import { buildSdf } from './distance-field';

self.onmessage = ({ data }: MessageEvent<Uint8ClampedArray>) => {
  const sdf = buildSdf(data);
  self.postMessage(sdf, { transfer: [sdf.buffer] });
};
