import { useEffect, useRef } from 'react';

/** The width of one column, in pixels. */
const STEP = 7;
/** One column for so much time. */
const SAMPLE_MS = 55;
const BAR = 3;

/** Listens to how loud it is; the answer stops that. Without a microphone it stays silent. */
function openMeter(): { level: () => number; close: () => void } {
  let analyser: AnalyserNode | null = null;
  let close = () => {};
  let isGone = false;
  const samples = new Float32Array(1024);
  navigator.mediaDevices
    .getUserMedia({ audio: true })
    .then((stream) => {
      const stop = () => {
        for (const track of stream.getTracks()) track.stop();
      };
      if (isGone) return stop();
      const audio = new AudioContext();
      analyser = audio.createAnalyser();
      analyser.fftSize = samples.length;
      audio.createMediaStreamSource(stream).connect(analyser);
      close = () => {
        stop();
        void audio.close();
      };
    })
    .catch(() => {});
  return {
    level() {
      if (!analyser) return 0;
      analyser.getFloatTimeDomainData(samples);
      return Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length);
    },
    close() {
      isGone = true;
      close();
    },
  };
}

function drawBars(canvas: HTMLCanvasElement, levels: readonly number[], color: string): void {
  const { clientWidth: width, clientHeight: height } = canvas;
  const ratio = window.devicePixelRatio || 1;
  const [wide, high] = [Math.round(width * ratio), Math.round(height * ratio)];
  if (canvas.width !== wide || canvas.height !== high) Object.assign(canvas, { width: wide, height: high });
  const pen = canvas.getContext('2d');
  if (!pen) return;
  pen.setTransform(ratio, 0, 0, ratio, 0, 0);
  pen.clearRect(0, 0, width, height);
  pen.fillStyle = color;
  const columns = columnsOf(canvas);
  for (let column = 0; column < columns; column++) {
    const level = levels[levels.length - columns + column] ?? 0;
    const bar = Math.max(BAR, level * (height - 4));
    pen.globalAlpha = level > 0.04 ? 0.9 : 0.45;
    pen.beginPath();
    pen.roundRect(width - (columns - column) * STEP + (STEP - BAR) / 2, (height - bar) / 2, BAR, bar, BAR / 2);
    pen.fill();
  }
}

const columnsOf = ({ clientWidth }: HTMLCanvasElement) => Math.max(1, Math.floor(clientWidth / STEP));

/** How loud it is and was, the newest at the right. */
export function Waveform() {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const color = getComputedStyle(document.documentElement).getPropertyValue('--fg-muted').trim() || '#888';
    const meter = openMeter();
    const levels: number[] = [];
    let peak = 0;
    let sampled = 0;
    let frame = requestAnimationFrame(function draw(now) {
      frame = requestAnimationFrame(draw);
      if (!canvas.current) return;
      peak = Math.max(peak, meter.level());
      if (now - sampled >= SAMPLE_MS) {
        levels.push(Math.min(1, (peak * 6) ** 0.8));
        levels.splice(0, levels.length - columnsOf(canvas.current));
        peak = 0;
        sampled = now;
      }
      drawBars(canvas.current, levels, color);
    });
    return () => {
      cancelAnimationFrame(frame);
      meter.close();
    };
  }, []);
  return <canvas ref={canvas} aria-hidden className="h-8 min-w-0 flex-1" />;
}
