import { expect, test } from 'vitest';
import { finishWebm } from './finish-webm.ts';

const element = (id: string, ...content: number[][]) => {
  const bytes = content.flat();
  return [
    ...Uint8Array.from(id.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16)),
    0x80 + bytes.length,
    ...bytes,
  ];
};
/** A recorder that is at work leaves the length of what holds the rest open. */
const open = (id: string) => [...element(id).slice(0, -1), 0x01, ...Array(7).fill(0xff)];
const block = (track: number, ms: number) => element('a3', [0x80 + track, ms >> 8, ms & 0xff, 0x80, 1, 2, 3]);
const cluster = (second: number) => [
  ...open('1f43b675'),
  ...element('e7', [(second * 1000) >> 8, (second * 1000) & 0xff]),
  ...[0, 250, 500, 750].flatMap((ms) => [...block(1, ms), ...block(2, ms)]),
];
const film = Uint8Array.from([
  ...element('1a45dfa3', element('4282', [0x77, 0x65, 0x62, 0x6d])),
  ...open('18538067'),
  ...element('1549a966', element('2ad7b1', [0x0f, 0x42, 0x40])),
  ...element(
    '1654ae6b',
    element('ae', element('d7', [1]), element('83', [2])),
    element('ae', element('d7', [2]), element('83', [1])),
  ),
  ...[0, 1, 2, 3].flatMap(cluster),
]);

test('a recording gets its length, wherever it was cut off', async () => {
  const lengths: number[] = [];
  for (let size = film.length; size > 0; size--) {
    const { blob, seconds = 0 } = await finishWebm(new Blob([film.slice(0, size)]));
    // What it gives is whole: a second go finds the same in it.
    expect((await finishWebm(blob)).seconds ?? 0).toBe(seconds);
    lengths.push(seconds);
  }
  expect(lengths[0]).toBe(3.75);
  expect(lengths).toEqual(lengths.toSorted((a, b) => b - a));
  const text = new Blob(['No film at all']);
  expect(await finishWebm(text)).toEqual({ blob: text });
});
