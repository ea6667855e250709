import { expect, test } from 'vitest';
import { pcm16ToFloat } from '../../../../common/sound/pcm.ts';
import { Resampler } from '../../../../common/sound/resampler.ts';
import { soundLevel } from '../../../../common/sound/sound-level.ts';

function tone(hz: number, sampleRate: number, seconds = 1): Float32Array {
  return Float32Array.from({ length: sampleRate * seconds }, (_, at) => Math.sin((2 * Math.PI * hz * at) / sampleRate));
}

/** Pushed in blocks of uneven length, as a changing device gives them. */
function resampled(sound: Float32Array, resampler: Resampler): Float32Array {
  const bytes: number[] = [];
  for (let at = 0, length = 100; at < sound.length; at += length, length = (length % 997) + 131) {
    bytes.push(...resampler.push(sound.slice(at, at + length)));
  }
  return pcm16ToFloat(Uint8Array.from([...bytes, ...resampler.flush()]));
}

test.each([
  [48_000, 1000, Math.SQRT1_2],
  [44_100, 1000, Math.SQRT1_2],
  [8000, 1000, Math.SQRT1_2],
  // Half of the new rate is 8000 Hz: what lies above would come back as another tone.
  [48_000, 10_000, 0],
])('a microphone of %i Hz gives a tone of %i Hz the level %f', (inputRate, hz, level) => {
  const sound = resampled(tone(hz, inputRate), new Resampler(inputRate, 16_000, { lowPass: true }));
  expect(Math.abs(sound.length - 16_000)).toBeLessThan(40);
  const middle = sound.slice(1000, 15_000);
  expect(soundLevel(middle)).toBeCloseTo(level, 2);
  const crossings = middle.filter((sample, at) => sample >= 0 && (middle[at - 1] ?? 0) < 0).length;
  if (level > 0) expect(Math.abs(crossings - (hz * 14) / 16)).toBeLessThan(3);
});

test('without a filter every third sample of 48 kHz stays, in however uneven blocks', () => {
  const steps = Float32Array.from({ length: 4800 }, (_, at) => at / 4800);
  const sound = resampled(steps, new Resampler(48_000));
  expect(sound).toHaveLength(1600);
  expect(sound.every((sample, at) => Math.abs(sample - (3 * at) / 4800) < 0.0001)).toBe(true);
});
