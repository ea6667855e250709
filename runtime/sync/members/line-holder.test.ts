import { expect, test } from 'vitest';
import { mebibyte } from '../../../common/sizes.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import type { Services } from '../../services.ts';
import { lineHolder } from './line-holder.ts';

const plenty = 1e12;

test.each([
  ['without a size', {}, plenty, 100 * mebibyte],
  ['of 12 bytes', { announced: 12 }, plenty, 12],
  ['of 200 MB', { announced: 200 * mebibyte }, plenty, 100 * mebibyte],
  ['of 200 MB, opened by another colleague', { announced: 200 * mebibyte, by: 'colleague' }, plenty, 200 * mebibyte],
  ['of 12 bytes, opened here', { announced: 12, by: 'person' }, plenty, 4096 * mebibyte],
  ['without a size, for a disk that is nearly full', {}, 1000, 50],
  ['for a disk that is nearly full, opened here', { by: 'person' }, 1000, 400],
] as const)('of a line’s file %s, no more is taken than that', (_, wish, free, most) => {
  const services = { devices: {}, clock: new ManualClock(), paths: { data: '' } } as unknown as Services;
  expect(lineHolder(services, { id: 'anns' }, '', wish, () => free).most).toBe(most);
});
