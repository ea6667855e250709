import { audioLimits } from '../../../../common/sound/pcm.ts';
import { hannWindow, Spectrum } from './spectrum.ts';

const windowSamples = 8 * audioLimits.sampleRate;
const frameSamples = 400;
const hopSamples = 160;
const frames = 800;
const bands = 80;
const bins = frameSamples / 2 + 1;

interface Band {
  first: number;
  weights: Float64Array;
}

const fade = hannWindow(frameSamples);
const spectrum = new Spectrum(frameSamples);
const melBands = makeBands();

/** What the end-of-turn model hears of the last 8 seconds: 80 bands of 800 frames, band by band. */
export function whisperFeatures(samples: Float32Array): Float32Array {
  const spoken = samples.subarray(-windowSamples);
  const silent = windowSamples - spoken.length;
  const sound = normalized(spoken, silent);
  const features = new Float32Array(bands * frames);
  const frame = new Float64Array(frameSamples);
  const powers = new Float64Array(bins);
  let silence: number | undefined;
  let loudest = Number.NEGATIVE_INFINITY;
  for (let at = 0; at < frames; at++) {
    const start = at * hopSamples - frameSamples / 2;
    const isSilent = start >= 0 && start + frameSamples <= silent;
    if (isSilent && silence !== undefined) {
      for (let band = 0; band < bands; band++) features[band * frames + at] = features[band * frames + silence] ?? 0;
      continue;
    }
    if (isSilent) silence = at;
    for (let tap = 0; tap < frameSamples; tap++) frame[tap] = (sound[mirrored(start + tap)] ?? 0) * (fade[tap] ?? 0);
    spectrum.read(frame, powers);
    for (const [band, { first, weights }] of melBands.entries()) {
      let power = 0;
      for (let bin = 0; bin < weights.length; bin++) power += (weights[bin] ?? 0) * (powers[first + bin] ?? 0);
      const level = Math.log10(Math.max(power, 1e-10));
      features[band * frames + at] = level;
      loudest = Math.max(loudest, level);
    }
  }
  return features.map((level) => (Math.max(level, loudest - 8) + 4) / 4);
}

/** The whole window, the silence before the words too, with a mean of 0 and a variance of 1. */
function normalized(spoken: Float32Array, silent: number): Float32Array {
  let sum = 0;
  for (const sample of spoken) sum += sample;
  const mean = sum / windowSamples;
  let squares = silent * mean ** 2;
  for (const sample of spoken) squares += (sample - mean) ** 2;
  const scale = 1 / Math.sqrt(squares / windowSamples + 1e-7);
  const sound = new Float32Array(windowSamples).fill(-mean * scale);
  for (let at = 0; at < spoken.length; at++) sound[silent + at] = ((spoken[at] ?? 0) - mean) * scale;
  return sound;
}

function mirrored(at: number): number {
  const last = windowSamples - 1;
  return at < 0 ? -at : at > last ? 2 * last - at : at;
}

/** Triangles that stand closer for low tones, as the ear hears them. */
function makeBands(): Band[] {
  const highest = 15 + melsAbove1000(audioLimits.sampleRate / 2);
  const points = Array.from({ length: bands + 2 }, (_, at) => hzOf((highest * at) / (bands + 1)));
  return Array.from({ length: bands }, (_, band) => {
    const [from = 0, peak = 0, to = 0] = points.slice(band, band + 3);
    const weights = Float64Array.from({ length: bins }, (_, bin) => {
      const hz = (bin * audioLimits.sampleRate) / frameSamples;
      const height = Math.min((hz - from) / (peak - from), (to - hz) / (to - peak));
      return (Math.max(0, height) * 2) / (to - from);
    });
    const first = weights.findIndex((weight) => weight > 0);
    return { first, weights: weights.slice(first, weights.findLastIndex((weight) => weight > 0) + 1) };
  });
}

function melsAbove1000(hz: number): number {
  return (Math.log(hz / 1000) * 27) / Math.log(6.4);
}

function hzOf(mel: number): number {
  return mel < 15 ? (mel * 200) / 3 : 1000 * Math.exp(((mel - 15) * Math.log(6.4)) / 27);
}
