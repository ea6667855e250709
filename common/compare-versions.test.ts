import { expect, test } from 'vitest';
import { compareVersions } from './compare-versions.ts';

test('versions compare by their numbers, and what comes before a release is less than it', () => {
  const order = ['1.2.0-beta.9', '1.2.0-beta.10', 'v1.2', '1.9.3', ' 1.10.0'];
  const sorted = [...order].reverse().sort(compareVersions);
  expect(sorted).toEqual(order);
  expect(compareVersions('v1.2', '1.2.0')).toBe(0);
  expect(compareVersions('1.2.0', 'newest')).toBeNaN();
});
