import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hasStates, splitCall, splittingCompany, through } from './splitting-company.ts';

const write = (name: string, content: string) => ({
  tool: 'shell.exec',
  args: { command: `printf '${content}\\n' > ${name}` },
});

test('an agent splits into four parts that build on each other, waits, gathers and merges', async () => {
  const { runtime, say, play, group, git, fileIn, answers, requestsOf, site } = await splittingCompany();
  const merge = (idx: number) => async () =>
    through('agents.split_merge', { groupId: (await group()).id, idx, action: 'merge' });
  play({
    origin: [
      splitCall(
        [
          { title: 'Menu', worktree: true },
          { title: 'Prices', worktree: true },
          { title: 'Check', after: [1, 2] },
          { title: 'Summary', after: [3] },
        ],
        { wait: true },
      ),
      merge(1),
      merge(2),
      'The site has a menu and prices.',
    ],
    Menu: [write('menu.txt', 'Soup'), 'The menu stands.'],
    Prices: [write('prices.txt', 'Soup 5'), 'The prices stand.'],
    Check: ['Both fit.'],
    Summary: ['Menu and prices are ready to merge.'],
  });
  await say('Build the site');
  await expect.poll(answers).toMatchObject([{ body: 'The site has a menu and prices.' }]);
  await hasStates(runtime, 'gathered: done done done done');

  expect([fileIn('menu.txt'), fileIn('prices.txt')]).toEqual(['Soup\n', 'Soup 5\n']);
  expect(git('branch', '--list')).toBe('* main');
  expect(git('log', '--format=%an', '--no-merges')).toMatch(/^(.+ \(Tamsel\)\n){2}Dana$/);
  const worktrees = join(runtime.data, 'workspace', '.worktrees');
  expect(readdirSync(worktrees).flatMap((name) => readdirSync(join(worktrees, name)))).toEqual([]);
  expect(requestsOf('Check')[0]?.input).toMatch(/Results of the parts mine builds on.*The menu stands\..*The prices stand\./s);
  expect(requestsOf('origin')[1]?.results[0]?.text).toMatch(/# Split results.*The menu stands.*ready to merge/s);
  expect([existsSync(site), runtime.problems()]).toEqual([true, []]);
});
