import { expect, test } from 'vitest';
import type { Run } from './run.ts';
import { runCostText, wholeRun } from './run-cost.ts';

const run: Run = { id: 'a', agentId: 'ben', trigger: 'split', status: 'interrupted' };

test('what was cut off and taken up again has the time and cost of all its starts', () => {
  const whole = wholeRun([
    { ...run, startedAt: 1, endedAt: 2, costUsd: 0.5, costBasis: 'list', inputTokens: 10, modelCalls: 1 },
    { ...run, startedAt: 3, endedAt: 4 },
    { ...run, id: 'c', status: 'done', startedAt: 5, endedAt: 9, costUsd: 0, costBasis: 'free', inputTokens: 7 },
  ]);
  expect(whole).toMatchObject({ id: 'c', status: 'done', startedAt: 1, endedAt: 9, inputTokens: 17, modelCalls: 1 });
  expect(runCostText(whole!)).toBe('≈ $0.500');
});

test('of a run with a part at an unknown price, the rest is the least that it cost', () => {
  const priced: Run = { ...run, costUsd: 0.5, costBasis: 'list' };
  const unpriced: Run = { ...run, costUsd: 0, costBasis: 'unpriced' };
  const texts = [[priced, unpriced], [unpriced, priced], [unpriced]].map((runs) => runCostText(wholeRun(runs)!));
  expect(texts).toEqual(['more than $0.500', 'more than $0.500', 'unpriced']);
});
