import { soundLevel } from '../../../../common/sound/sound-level.ts';
import { hannWindow, Spectrum } from './spectrum.ts';

export const frameSamples = 512;

/** The least level of a frame that counts as speech. */
const threshold = 0.018;
const firstBin = 3;
const endBin = 128;
const flattest = 0.45;
const fade = hannWindow(frameSamples);
const spectrum = new Spectrum(frameSamples);
const faded = new Float64Array(frameSamples);
const powers = new Float64Array(endBin);

/** Tells speech from the noise of the room by its loudness, and by its tones. */
export class SpeechLevel {
  #floor = 0.004;

  isSpeech(frame: Float32Array): boolean {
    const level = soundLevel(frame);
    const isSpeech = level > Math.max(threshold, 3 * this.#floor) && flatness(frame) < flattest;
    if (isSpeech) this.#floor = Math.min(level, this.#floor * 1.005);
    else this.#floor = level < this.#floor ? level : this.#floor + (level - this.#floor) * 0.02;
    return isSpeech;
  }
}

/** Near 1 for noise, which has all frequencies; low for a voice. */
function flatness(frame: Float32Array): number {
  for (let at = 0; at < frameSamples; at++) faded[at] = (frame[at] ?? 0) * (fade[at] ?? 0);
  spectrum.read(faded, powers);
  let sum = 0;
  let logarithms = 0;
  for (let bin = firstBin; bin < endBin; bin++) {
    const power = (powers[bin] ?? 0) + 1e-12;
    sum += power;
    logarithms += Math.log(power);
  }
  const count = endBin - firstBin;
  return Math.exp(logarithms / count) / (sum / count);
}
