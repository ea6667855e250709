import { expect, test } from 'vitest';
import { axisRange, compactNumber, finiteOr0, ticksOf } from './chart-scale.ts';

test.each([
  [[3, 7, 12], '0 5 10 15'],
  [[0], '0 0.25 0.5 0.75 1'],
  [[-30, 45], '-40 -20 0 20 40 60'],
  [[12_345], '0 5000 10k 15k'],
  [[5e-324], '0 0.25 0.5 0.75 1'],
])('the axis of %j reads %s', (values, labels) => {
  expect(
    ticksOf(axisRange(values.map(finiteOr0)))
      .map(compactNumber)
      .join(' '),
  ).toBe(labels);
});
