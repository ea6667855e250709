// A language of tones: each half byte of a text is a tone of 10 ms. It survives another sample rate, and what was heard
// of it tells where somebody was cut off.

import { pcm16Bytes, pcm16ToFloat } from '../../common/sound/pcm.ts';

const tonesPerSecond = 100;
const loudness = 0.3;
const tones = Array.from({ length: 16 }, (_, place) => 400 + 200 * place);

/** 16-bit PCM. */
export function speakTones(text: string, sampleRate: number): Uint8Array<ArrayBuffer> {
  const length = sampleRate / tonesPerSecond;
  const halves = [...new TextEncoder().encode(text)].flatMap((byte) => [byte >> 4, byte & 15]);
  const samples = new Float32Array(halves.length * length);
  for (const [place, half] of halves.entries()) {
    const turn = (2 * Math.PI * (tones[half] ?? 0)) / sampleRate;
    for (let at = 0; at < length; at++) samples[place * length + at] = loudness * Math.cos(turn * at);
  }
  return pcm16Bytes(samples);
}

/** What was said between two silences, as far as whole characters are there. */
export function hearTones(pcm: Uint8Array, sampleRate: number): string {
  const samples = pcm16ToFloat(pcm);
  const length = sampleRate / tonesPerSecond;
  const halves: number[] = [];
  for (let from = samples.findIndex((sample) => Math.abs(sample) > loudness / 3); from >= 0; from += length) {
    const tone = samples.subarray(from, from + length);
    const powers = tones.map((hz) => powerAt(tone, hz / sampleRate));
    const loudest = Math.max(...powers);
    if (tone.length < length || loudest < loudness / 4) break;
    halves.push(powers.indexOf(loudest));
  }
  const bytes = Array.from(
    { length: halves.length >> 1 },
    (_, at) => 16 * (halves[2 * at] ?? 0) + (halves[2 * at + 1] ?? 0),
  );
  return new TextDecoder().decode(Uint8Array.from(bytes));
}

/** How loud one frequency is. */
function powerAt(samples: Float32Array, cycles: number): number {
  let [real, imaginary] = [0, 0];
  for (const [at, sample] of samples.entries()) {
    real += sample * Math.cos(2 * Math.PI * cycles * at);
    imaginary += sample * Math.sin(2 * Math.PI * cycles * at);
  }
  return (2 * Math.hypot(real, imaginary)) / samples.length;
}

/** What is said between two moments of an answer, given as shares of it. */
export function wordsOf(text: string, from: number, to: number): string {
  return text.slice(Math.round(from * text.length), Math.round(to * text.length));
}
