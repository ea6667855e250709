import { expect, test } from 'vitest';
import { whisperFeatures } from './whisper-features.ts';

test('a tone stands in its band of the last seconds, after silence that is the same everywhere', () => {
  const tone = Float32Array.from({ length: 32_000 }, (_, at) => 0.3 * Math.sin((2 * Math.PI * 1000 * at) / 16_000));
  const features = whisperFeatures(tone);
  const frame = (at: number) => Array.from({ length: 80 }, (_, band) => features[band * 800 + at] ?? Number.NaN);
  const loudest = (at: number) => frame(at).indexOf(Math.max(...frame(at)));
  expect(features).toHaveLength(80 * 800);
  expect(frame(598)).toEqual(frame(2));
  // 1000 Hz is the 15th mel, of 45.2 in all, and the bands' peaks divide these by 81.
  expect([loudest(650), loudest(790)]).toEqual([26, 26]);
  expect(Math.max(...features) - Math.min(...features)).toBeCloseTo(2);
});
