import { expect, test } from 'vitest';
import { enterOnce } from './enter-once.ts';

test('who accepts a call while their own finds nobody gets into it, and a second press on one button does nothing', async () => {
  const entered: string[] = [];
  let fail = (_: Error) => {};
  const calls = enterOnce('chat', undefined, () => new Promise((_, reject) => (fail = reject)));
  const again = enterOnce('chat', undefined, async () => void entered.push('again'));
  const accepts = enterOnce('chat', 'call_1', async () => void entered.push('accepted'));
  fail(new Error('nobody was called'));
  await expect(calls).rejects.toThrow('nobody was called');
  await Promise.all([again, accepts]);
  expect(entered).toEqual(['accepted']);
});
