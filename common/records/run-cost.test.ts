import { expect, test } from 'vitest';
import type { Run } from './run.ts';
import { runCostText, wholeRun } from './run-cost.ts';

test('what was cut off and taken up again has the time and cost of all its starts', () => {
  const run: Run = { id: 'a', agentId: 'ben', trigger: 'split', status: 'interrupted' };
  const whole = wholeRun([
    { ...run, startedAt: 1, endedAt: 2, costUsd: 0.5, costBasis: 'list', inputTokens: 10, modelCalls: 1 },
    { ...run, startedAt: 3, endedAt: 4 },
    { ...run, id: 'c', status: 'done', startedAt: 5, endedAt: 9, costUsd: 0, costBasis: 'free', inputTokens: 7 },
  ]);
  expect(whole).toMatchObject({ id: 'c', status: 'done', startedAt: 1, endedAt: 9, inputTokens: 17, modelCalls: 1 });
  expect(runCostText(whole!)).toBe('≈ $0.500');
});
