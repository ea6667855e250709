import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import { hasStates, newestGroup, splitCall, splittingCompany } from './splitting-company.ts';

test('killed in the middle, parts go on after the start in their worktrees, and none is left behind', async () => {
  const { runtime, say, play, requestsOf, git } = await splittingCompany();
  const command = "printf 'Soup\\n' > menu.txt";
  play({
    origin: [splitCall([{ title: 'Menu', worktree: true }, { title: 'Photos', worktree: true }, 'Prices']), 'On it.'],
    Menu: [{ tool: 'shell.exec', args: { command } }, { hang: true }, 'The menu stands.'],
    Photos: ['No photos.'],
    Prices: [{ hang: true }, 'The prices stand.'],
  });
  await say('Build the site');
  await hasStates(runtime, 'running: running done running');
  await expect.poll(() => requestsOf('Menu')).toHaveLength(2);
  await expect.poll(() => requestsOf('Prices')).toHaveLength(1);
  const worktrees = join(runtime.data, 'workspace', '.worktrees');
  const open = () => readdirSync(worktrees).flatMap((name) => readdirSync(join(worktrees, name)));
  expect(open()).toHaveLength(1);

  await runtime.stop('SIGKILL');
  const again = await launchRuntime({ data: runtime.data, port: runtime.port, fake: false });
  await hasStates(again, 'gathered: done done done');
  expect(requestsOf('Menu').at(-1)?.input).toMatch(/My last attempt on this part was cut off \(the app restarted\)/);
  const [menu, photos] = (await newestGroup(again)).splits;
  expect([menu?.branch?.stat, photos?.branch?.stat]).toEqual(['1 file +1 −0', 'no changes']);
  expect(git('show', `${menu?.branch?.name}:menu.txt`)).toBe('Soup');
  expect([open(), again.problems()]).toEqual([[], []]);
});
