import { expect, test } from 'vitest';
import { pcm16Bytes } from '../../../../common/sound/pcm.ts';
import { SpeechPieceCutter } from './live-words.ts';
import { linePace, paceHint, wordsPerMinute } from './speaking-pace.ts';

const blockMs = 20;

/** The lengths of the pieces that come of this sound, a row of levels and how long each lasts. */
function cut(...sound: [level: number, ms: number][]): number[] {
  const cutter = new SpeechPieceCutter();
  const blocks = sound.flatMap(([level, ms]) => Array<number>(ms / blockMs).fill(level));
  const pieces = blocks.map((level) => cutter.push(pcm16Bytes(new Float32Array(blockMs * 16).fill(level))));
  return [...pieces, cutter.flush()].flatMap((piece) => piece?.ms ?? []);
}

test.each<[string, [number, number][], number[]]>([
  ['silence', [[0.001, 60_000]], []],
  [
    'a cough',
    [
      [0.001, 5000],
      [0.2, 100],
      [0.001, 5000],
    ],
    [],
  ],
  [
    'a sentence',
    [
      [0.001, 5000],
      [0.2, 1600],
      [0.001, 5000],
    ],
    [2000],
  ],
  [
    'speech without a pause',
    [
      [0.2, 3000],
      [0.1, 20],
      [0.2, 3000],
    ],
    [3020, 3000],
  ],
])('%s is cut into pieces', (_, sound, lengths) => {
  expect(cut(...sound)).toEqual(lengths);
});

test('a recogniser that falls behind gets no more than it can hear', () => {
  let heard = 0;
  const cutter = new SpeechPieceCutter(() => heard);
  const loud = pcm16Bytes(new Float32Array(16_000).fill(0.2));
  const speak = (seconds: number) =>
    Array.from({ length: seconds }, () => cutter.push(loud)).filter((piece) => piece !== undefined).length;
  expect(speak(120)).toBe(8);
  heard = 3;
  expect(speak(120)).toBe(3);
});

test('the pace of a speaker, and the one that a line asks for', () => {
  const seven = { ms: 3500, text: 'one two three four five six seven' };
  expect(wordsPerMinute([seven, { ms: 9000, text: '' }])).toBeUndefined();
  expect(wordsPerMinute([seven, { ms: 500, text: "it's" }])).toBe(120);
  const asked = linePace({ text: 'Seven words, well-known, in three short seconds', start: 1, end: 4 });
  expect([asked, ...[110, 140, 190].map((spoken) => paceHint(asked, spoken))]).toEqual([
    140,
    'a little faster',
    undefined,
    'a little slower',
  ]);
});
