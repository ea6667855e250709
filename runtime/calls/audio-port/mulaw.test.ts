import { expect, test } from 'vitest';
import { MulawDown, MulawUp } from './mulaw.ts';

/** As other programs have them. */
const known = [
  [0, 0xff, 0],
  [7, 0xfe, 8],
  [-7, 0x7e, -8],
  [100, 0xf2, 104],
  [-1000, 0x4e, -988],
  [12_345, 0x97, 12_412],
  [-32_768, 0x00, -32_124],
  [32_767, 0x80, 32_124],
] as const;

test('telephones hear what was said, however it was cut into pieces', () => {
  const samples = Int16Array.from(known.flatMap(([sample]) => [sample, sample, sample]));
  const pcm = new Uint8Array(samples.buffer);
  const down = new MulawDown();
  const bytes = [pcm.subarray(0, 10), pcm.subarray(10, 32), pcm.subarray(32)].flatMap((piece) => [...down.push(piece)]);
  expect(bytes).toEqual(known.map(([, byte]) => byte));

  const back = new Int16Array(new MulawUp().push(Uint8Array.from(bytes)).buffer);
  expect(known.map((_, at) => back[3 * at + 2])).toEqual(known.map(([, , sample]) => sample));
  expect([...back.subarray(3, 6)]).toEqual([3, 5, 8]);
});
