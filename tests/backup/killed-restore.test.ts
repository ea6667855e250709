import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { firstChat, storedBodies } from '../page/chat-page.ts';
import { writeFiles } from '../support/folder-files.ts';
import { launchRuntime } from '../support/runtime.ts';

const preload = fileURLToPath(new URL('kill-at-rename.mjs', import.meta.url));

test('a runtime that is killed again and again while it restores ends with the company of the backup', async () => {
  const runtime = await launchRuntime();
  const { data } = runtime;
  const { chatId } = await firstChat(runtime);
  const say = (body: string) => runtime.call('messages.send', { conversationId: chatId, body });
  await say('before');
  writeFiles(data, { 'memory/company/rent.md': 'before', 'workspace/skills/billing/SKILL.md': 'before' });
  const { path } = await runtime.call('system.backup');
  await say('after');
  rmSync(join(data, 'memory'), { recursive: true });
  await runtime.call('system.restore', { path });
  await runtime.stop();

  let kills = 0;
  const env = { NODE_OPTIONS: `--import=${preload}`, KILL_AT: '2' };
  const start = () => launchRuntime({ data, env }).catch(() => void kills++);
  // Each start gets one entry further.
  let restored = await start();
  while (!restored) restored = await start();
  expect(kills).toBeGreaterThan(3);
  expect(await storedBodies(restored, chatId)).toEqual(['before']);
  expect([readdirSync(join(data, 'memory/company')), restored.problems()]).toEqual([['rent.md'], []]);
});
