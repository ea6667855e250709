import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { connectScriptedModel, modelOfWire } from '../support/scripted-company.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { hasStates, splitCall, splittingCompany, through } from './splitting-company.ts';

const write = (name: string, content: string) => ({
  tool: 'shell.exec',
  args: { command: `printf '${content}\\n' > ${name}` },
});

test('an agent splits into four parts that build on each other, waits, gathers and merges', async () => {
  const { runtime, say, play, group, git, fileIn, answers, requestsOf } = await splittingCompany();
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
    // Both kinds of tools start in the part's worktree.
    Menu: [{ tool: 'files.write', args: { path: 'menu.txt', content: 'Soup\n' } }, 'The menu stands.'],
    Prices: [write('prices.txt', 'Soup 5'), 'The prices stand.'],
    Check: ['Both fit.'],
    Summary: ['Menu and prices are ready to merge.'],
  });
  await say('Build the site');
  await expect.poll(answers).toMatchObject([{ body: 'The site has a menu and prices.' }]);
  await hasStates(runtime, 'gathered: done done done done');

  expect([fileIn('menu.txt'), fileIn('prices.txt')]).toEqual(['Soup\n', 'Soup 5\n']);
  expect(git('branch', '--list')).toBe('* main');
  expect(git('log', '--topo-order', '--format=%an', '--no-merges')).toMatch(/^(.+ \(Tamsel\)\n){2}Dana$/);
  const worktrees = join(runtime.data, 'workspace', '.worktrees');
  expect(readdirSync(worktrees).flatMap((name) => readdirSync(join(worktrees, name)))).toEqual([]);
  expect(requestsOf('Check')[0]?.input).toMatch(
    /Results of the parts mine builds on.*The menu stands\..*The prices stand\./s,
  );
  expect(requestsOf('origin')[1]?.results[0]?.text).toMatch(/# Split results.*The menu stands.*ready to merge/s);
  expect(runtime.problems()).toEqual([]);
});

test('a part that fails tries once more, those that build on it are left out, and the origin hears of all', async () => {
  const { runtime, say, play, group, answers, model } = await splittingCompany();
  play({
    origin: [splitCall(['Menu', { title: 'Prices', after: [1] }, 'Photos']), 'My parts are on it.'],
    Menu: [
      { status: 400, message: 'No menus here.' },
      { status: 400, message: 'No menus here.' },
    ],
    Photos: ['Three photos.'],
  });
  await say('Build the site');
  await hasStates(runtime, 'gathered: failed skipped done');
  const [menu, prices] = (await group()).splits;
  expect([menu, prices]).toMatchObject([
    { runs: 2, attempts: 2, error: expect.stringContaining('Its server said: “No menus here”.') },
    { runs: 0, error: 'Part #1, which it builds on, failed.' },
  ]);
  // The turn that took in the last of them answers the person.
  expect((await answers()).map(({ body }) => body)).toEqual(['My parts are on it.', 'Nothing more.']);
  expect(model.requests.at(-1)?.news).toMatch(/# Split results.*(Three photos|choose another model)/s);
});

test('parts without an account wait for one', async () => {
  const { runtime, say, play, group } = await splittingCompany();
  const limit = { status: 429, message: 'Limit reached.', headers: { 'retry-after': '7200' } };
  play({ origin: [splitCall(['Menu']), 'On it.'], Menu: [limit, 'Soup.'] });
  await say('Build the site');
  const why = 'No account can run it right now (a usage limit or an outage); it starts again when one can.';
  await expect.poll(async () => (await group()).splits).toMatchObject([{ status: 'queued', attempts: 0, error: why }]);

  await connectScriptedModel(runtime, await testModelServer({ models: [modelOfWire.chat], respond: () => 'Soup.' }));
  await hasStates(runtime, 'gathered: done');
});

test('the person stops one part, then the group, and nothing comes of it any more', async () => {
  const { runtime, say, play, group, page, working } = await splittingCompany();
  play({
    origin: [splitCall(['Menu', 'Prices', { title: 'Check', after: [1, 2] }]), 'On it.'],
    Menu: [{ hang: true }],
    Prices: [{ hang: true }],
  });
  await say('Build the site');
  await hasStates(runtime, 'running: running running pending');
  const { id, splits } = await group();
  expect(await page.call('splits.stop', { id: splits[0]!.id })).toEqual({ stopped: 1 });
  await hasStates(runtime, 'running: stopped running skipped');
  expect((await group()).splits[0]?.error).toBe('Stopped by the person.');
  expect(await page.call('splits.stop', { groupId: id })).toEqual({ stopped: 1 });
  await hasStates(runtime, 'stopped: stopped stopped skipped');
  expect(await page.call('splits.stop', { groupId: id })).toEqual({ stopped: 0 });
  await expect(page.call('splits.stop', { id: splits[0]!.id, groupId: 'sgr_other' })).rejects.toThrow(/of that split/);
  await expect.poll(working).toEqual([]);
  expect(runtime.problems()).toEqual([]);
});
