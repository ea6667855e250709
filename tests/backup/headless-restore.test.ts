import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { firstChat, storedBodies } from '../page/chat-page.ts';
import { databaseAt } from '../support/database-at.ts';
import { insertRows } from '../support/insert-rows.ts';
import { launchRuntime } from '../support/runtime.ts';
import { tempFolder } from '../support/temp-folder.ts';

test('without a window, a damaged company names its newest backup, and starts from it only when told to', async () => {
  const runtime = await launchRuntime();
  const { data } = runtime;
  const { chatId } = await firstChat(runtime);
  await runtime.call('messages.send', { conversationId: chatId, body: 'before' });
  const { path } = await runtime.call('system.backup');
  const identity = async (of: typeof runtime) => (await of.call('devices.list')).find(({ self }) => self)?.fingerprint;
  const before = await identity(runtime);
  await runtime.stop();
  for (const ending of ['-wal', '-shm']) rmSync(databaseFile({ data }) + ending, { force: true });
  writeFileSync(databaseFile({ data }), 'no database'.repeat(1000));

  await expect(launchRuntime({ data })).rejects.toThrow(`${path}\nStart with --restore`);
  const restored = await launchRuntime({ data, more: ['--restore'] });
  expect(await storedBodies(restored, chatId)).toEqual(['before']);
  // Its other devices know this PC by its key.
  expect(await identity(restored)).toBe(before);
  const tasks = await restored.call('tasks.list', {});
  expect(tasks.map(({ title }) => title)).toEqual(['Check who may use this company']);
  await restored.call('messages.send', { conversationId: chatId, body: 'after' });
  await restored.stop();
  // A service's command line keeps the flag.
  expect(await storedBodies(await launchRuntime({ data, more: ['--restore'] }), chatId)).toEqual(['before', 'after']);
});

test('where no backup was made, the copy from before an update serves', async () => {
  const data = tempFolder();
  const file = databaseFile({ data });
  const old = databaseAt(134, file);
  insertRows(old, 'tasks', { id: 't', title: 'Pay the rent' });
  old.close();
  await (await launchRuntime({ data })).stop();
  for (const ending of ['-wal', '-shm']) rmSync(file + ending, { force: true });
  writeFileSync(file, 'no database'.repeat(1000));

  await expect(launchRuntime({ data })).rejects.toThrow(
    /newest copy from before an update, from .* is whole: .*-s134\.db\n/,
  );
  const restored = await launchRuntime({ data, more: ['--restore'] });
  expect((await restored.call('tasks.list', {})).map(({ title }) => title)).toContain('Pay the rent');
  expect(readdirSync(data).filter((name) => name.startsWith('before-repair-'))).toHaveLength(1);
});
