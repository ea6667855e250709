import { expect, onTestFinished, test, vi } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import { splitWorktrees } from '../git/worktrees/split-worktrees.ts';
import { aPart, benSplits } from '../splits.test-support.ts';

test('a part for which no worktree is left keeps nobody waiting, and starts as soon as another has ended', async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  const open = new Set<string>();
  vi.spyOn(splitWorktrees, 'canIsolate').mockResolvedValue(undefined);
  vi.spyOn(splitWorktrees, 'finish').mockImplementation(async (_, { id }) => {
    open.delete(id);
    return {};
  });
  vi.spyOn(splitWorktrees, 'open').mockImplementation(async (services, _, { id }) => {
    if (open.size > 0) throw new OstrelError('conflict', 'site is full.', { details: { full: true } });
    open.add(id);
    return { cwd: services.paths.workspace, branch: 'ot/x' };
  });

  const { services, caller, origin, states, next } = await benSplits();
  services.settings.update({ ai: { partsAtOnce: 2 } });
  const parts = ['Menu', 'Prices', 'Photos'].map((title) => aPart(title, { worktree: title !== 'Photos' }));
  const group = services.splits.create({ ...caller, cwd: services.paths.workspace }, { goal: 'The site', parts });
  await origin.end('Go');
  const menu = await next();
  await settled();
  expect(states(group)).toBe('running: running queued running');
  await menu.end('Done');
  await settled();
  expect(states(group)).toBe('running: done running running');
});
