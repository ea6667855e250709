import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { joinAs, pcsOfOneNetwork } from '../devices/two-pcs.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { tempFolder } from '../support/temp-folder.ts';

async function chatsOf(pc: RuntimeProcess) {
  const chats = (await pc.call('chats.list')).filter(({ title }) => title);
  const withLines = chats.map(async ({ id, title }) => {
    const lines = await pc.call('messages.list', { conversationId: id });
    const own = lines.filter(({ authorKind }) => authorKind === 'human');
    return [title, ...own.map(({ body }) => body).sort()];
  });
  return Promise.all(withLines);
}

test('a new PC with the backup of a lost one joins the laptop that has gone on, and has all that it has', async () => {
  const pcs = await pcsOfOneNetwork(['Dana', 'Laptop', 'New']);
  const [home, laptop, bought] = pcs as [RuntimeProcess, RuntimeProcess, RuntimeProcess];
  await joinAs('owner', home, laptop, 'Laptop');
  const kept = await home.call('chats.create', { title: 'Kept', agentIds: ['1.1.1'] });
  const deleted = await home.call('chats.create', { title: 'Deleted', agentIds: ['1.1.1'] });
  await home.call('messages.send', { conversationId: kept.id, body: 'Before' });
  const { id: bank } = await home.call('secrets.save', { label: 'Bank', kind: 'password', value: 'correct-horse-9' });
  await expect.poll(() => chatsOf(laptop)).toHaveLength(2);
  await expect.poll(() => laptop.call('secrets.list')).toHaveLength(1);

  const { path } = await home.call('system.backup', { dir: join(tempFolder(), 'stick') });
  await home.call('chats.delete', { id: deleted.id });
  await expect.poll(() => chatsOf(laptop)).toEqual([['Kept', 'Before']]);
  await home.stop('SIGKILL');
  rmSync(home.data, { recursive: true, force: true });
  await laptop.call('messages.send', { conversationId: kept.id, body: 'Since then' });

  await bought.call('system.restore', { path });
  await bought.stop();
  const restored = await launchRuntime({ data: bought.data, env: bought.env, peer: 'lan' });
  expect(await chatsOf(restored)).toHaveLength(2);
  await joinAs('owner', laptop, restored, 'New');

  for (const pc of [restored, laptop])
    await expect.poll(() => chatsOf(pc), { timeout: 30_000 }).toEqual([['Kept', 'Before', 'Since then']]);
  // The lost PC alone could open what its backup has of it.
  await expect
    .poll(() => restored.call('secrets.list'))
    .toEqual([expect.not.objectContaining({ id: bank, unreadable: true })]);
});
