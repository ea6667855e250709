import { expect, test } from 'vitest';
import { pcm16Bytes } from '../../../../common/sound/pcm.ts';
import { hasVoice, PieceCutter } from './cutter.ts';

type Stretch = [seconds: number, level: number];
const speech = 0.1;
const hush = 0.001;

/** The lengths of the pieces, in ms, and of what is left at the end. */
function cut(...stretches: Stretch[]): { pieces: number[]; rest?: number } {
  const cutter = new PieceCutter();
  const pieces: number[] = [];
  for (const [seconds, level] of stretches) {
    const block = pcm16Bytes(new Float32Array(320).fill(level));
    for (let ms = 0; ms < seconds * 1000; ms += 20) {
      const piece = cutter.push(block);
      if (piece) pieces.push(piece.ms);
    }
  }
  return { pieces, rest: cutter.flush()?.ms };
}

test.each<{ what: string; said: Stretch[]; pieces: number[]; rest?: number }>([
  { what: 'nothing', said: [], pieces: [] },
  { what: 'a short take', said: [[20, speech]], pieces: [], rest: 20_000 },
  {
    what: 'silence before the first word',
    said: [
      [3, hush],
      [2, speech],
    ],
    pieces: [],
    rest: 3140,
  },
  { what: 'an hour of silence', said: [[3600, hush]], pieces: [], rest: 900 },
  {
    what: 'a pause after 26 s',
    said: [
      [26, speech],
      [1, hush],
      [2, speech],
    ],
    pieces: [26_300],
    rest: 2700,
  },
  {
    what: 'a pause of 5 s',
    said: [
      [2, speech],
      [5, hush],
      [2, speech],
    ],
    pieces: [],
    rest: 4600,
  },
  {
    what: 'a pause of 1.2 s',
    said: [
      [2, speech],
      [1.2, hush],
      [2, speech],
    ],
    pieces: [],
    rest: 5200,
  },
  {
    what: '90 s without a pause',
    said: [
      [85, speech],
      [0.3, 0.05],
      [10, speech],
    ],
    pieces: [85_160],
    rest: 10_140,
  },
])('cuts $what', ({ said, pieces, rest }) => {
  expect(cut(...said)).toEqual({ pieces, rest });
});

test('a piece of clicks holds no voice, one with a short word does', () => {
  const sound = (ms: number) =>
    pcm16Bytes(Float32Array.from({ length: 16_000 }, (_, at) => (at < 16 * ms ? 0.2 * Math.sin(at / 6) : 0)));
  expect([60, 300].map((ms) => hasVoice([sound(ms).subarray(0, 9000), sound(ms).subarray(9000)]))).toEqual([
    false,
    true,
  ]);
});
