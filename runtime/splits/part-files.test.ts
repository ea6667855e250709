import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { splitWorktrees } from './git/worktrees/split-worktrees.ts';
import { aPart, benSplits } from './splits.test-support.ts';

test('a part hands over the files of its worktree, not those of the same name in the workspace', async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  const { services, caller, room, origin, next, ben } = await benSplits();
  const { workspace } = services.paths;
  const cwd = join(workspace, '.worktrees', 'menu');
  mkdirSync(cwd, { recursive: true });
  writeFileSync(join(workspace, 'menu.txt'), 'Old menu');
  writeFileSync(join(cwd, 'menu.txt'), 'Soup');
  vi.spyOn(splitWorktrees, 'canIsolate').mockResolvedValue(undefined);
  vi.spyOn(splitWorktrees, 'open').mockResolvedValue({ cwd, branch: 'ot/menu' });

  const parts = [aPart('Menu', { worktree: true })];
  services.splits.create({ ...caller, cwd: workspace }, { goal: 'The site', parts });
  await origin.end('Go');
  const { runId } = await next();
  const text = 'Here:\n```ui\n{"type":"file","path":"menu.txt"}\n```';
  await toolsOf(services, ben, { runId })('chat.send', { to: room, text, files: ['menu.txt'], force: true });
  const { id } = await services.files.put(Buffer.from('Soup'));
  await vi.waitFor(() =>
    expect(services.chats.messages(room).at(-1)).toMatchObject({
      attachments: [{ fileId: id }],
      body: expect.stringContaining(`"fileId":"${id}"`),
    }),
  );
});
