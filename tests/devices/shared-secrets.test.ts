import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { forgetLostIdentity } from '../../runtime/backup/restore/keep-identity.ts';
import { runtimeKeyFile } from '../../runtime/storage/host/runtime-key.ts';
import { launchRuntime } from '../support/runtime.ts';
import { joinAs, ownPcs } from './two-pcs.ts';

test('settings, secrets and their removal reach the owner’s other PC, where no value lies in the clear', async () => {
  const [home, laptop] = await ownPcs();
  const wait = { timeout: 20_000 };
  await home.call('settings.update', { profile: { name: 'Sam', company: 'Acme' }, day: { bufferMin: 7 } });
  const { id } = await home.call('secrets.save', { label: 'Wifi', kind: 'password', value: 'open-sesame-1' });
  await expect.poll(async () => (await laptop.call('settings.get')).profile.company, wait).toBe('Acme');
  await expect.poll(async () => (await laptop.call('secrets.list')).map((secret) => secret.id), wait).toContain(id);

  await laptop.call('settings.update', { day: { bufferMin: 9 } });
  await laptop.call('secrets.delete', { id });
  await expect.poll(async () => (await home.call('settings.get')).day.bufferMin, wait).toBe(9);
  await expect.poll(async () => (await home.call('secrets.list')).map((secret) => secret.id), wait).not.toContain(id);
  for (const { data } of [home, laptop]) {
    const files = readdirSync(data, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
    const open = files.filter((file) => readFileSync(join(file.parentPath, file.name)).includes('open-sesame-1'));
    expect(open.map(({ name }) => name)).toEqual([]);
  }
}, 120_000);

test('a PC that lost the key of its passwords gets them back from the owner’s other PC, as its to-do says', async () => {
  const [home, laptop] = await ownPcs();
  const wait = { timeout: 20_000 };
  await home.call('secrets.save', { label: 'Wifi', kind: 'password', value: 'open-sesame-1' });
  await expect.poll(() => laptop.call('secrets.list'), wait).toHaveLength(1);
  await home.stop();
  home.withData(forgetLostIdentity);
  rmSync(runtimeKeyFile(home.data));

  const again = await launchRuntime({ data: home.data, env: home.env, peer: 'lan' });
  const [todo] = await again.call('todos.list');
  expect(todo?.title).toMatch(/^Let .* join your other PCs again$/);
  const unreadable = async () => (await again.call('secrets.list')).map((secret) => secret.unreadable);
  expect(await unreadable()).toEqual([true]);
  await joinAs('owner', laptop, again, 'Home');
  await expect.poll(unreadable, wait).toEqual([undefined]);
  expect((await again.call('agents.list')).map(({ name }) => name)).toEqual(['Manager']);
}, 120_000);
