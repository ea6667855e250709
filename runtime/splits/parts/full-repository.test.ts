import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { aPart, benSplits } from '../splits.test-support.ts';

test('parts for which a repository has no worktree left start as soon as another has ended', async () => {
  const { services, caller, origin, states, attempts } = await benSplits();
  services.settings.update({ ai: { partsAtOnce: 20 } });
  const cwd = join(services.paths.workspace, 'site');
  execFileSync('git', ['init', '-q', cwd]);
  const who = ['-c', 'user.name=D', '-c', 'user.email=d@example.com'];
  execFileSync('git', ['-C', cwd, ...who, 'commit', '-q', '--allow-empty', '-m', 'Start']);
  const parts = Array.from({ length: 9 }, (_, index) => aPart(`${index + 1}`, { worktree: true }));
  const group = services.splits.create({ ...caller, cwd }, { goal: 'The site', parts });
  await origin.end('Go');
  const patiently = { timeout: 20_000 };
  const counts = () => ['done', 'running', 'queued'].map((state) => states(group).split(` ${state}`).length - 1);
  await expect.poll(() => [attempts.length, counts()], patiently).toEqual([8, [0, 8, 1]]);
  await attempts.shift()?.end('Done');
  await expect.poll(counts, patiently).toEqual([1, 8, 0]);
});
