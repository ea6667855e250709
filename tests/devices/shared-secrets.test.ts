import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { forgetLostIdentity } from '../../runtime/backup/restore/lost-identity.ts';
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

test('a PC that lost its key gets its passwords and agents back when it joins the owner’s other PC, as its to-do says', async () => {
  const [home, laptop] = await ownPcs();
  const wait = { timeout: 20_000 };
  await home.call('secrets.save', { label: 'Wifi', kind: 'password', value: 'open-sesame-1' });
  await expect.poll(() => laptop.call('secrets.list'), wait).toHaveLength(1);
  const { id: ben } = await home.call('agents.create', { name: 'Ben' });
  await laptop.call('agents.create', { name: 'Ida' });
  await expect.poll(async () => (await home.call('agents.list')).length, wait).toBe(3);
  await expect.poll(async () => (await laptop.call('agents.list')).length, wait).toBe(3);
  const [manager] = await home.call('agents.list');
  const homes = (await home.call('devices.list')).map(({ id }) => id);
  await home.stop();
  home.withData((db) => db.run('UPDATE agents SET homes = ? WHERE id = ?', [JSON.stringify(homes), manager!.id]));
  await laptop.call('agents.update', { id: ben, patch: { deviceId: null } });
  home.withData(forgetLostIdentity);
  rmSync(runtimeKeyFile(home.data));

  const again = await launchRuntime({ data: home.data, env: home.env, peer: 'lan' });
  const [todo] = await again.call('todos.list');
  expect(todo?.title).toMatch(/^Let .* join your other PCs again$/);
  const unreadable = async () => (await again.call('secrets.list')).map((secret) => secret.unreadable);
  expect(await unreadable()).toEqual([true]);
  await joinAs('owner', laptop, again, 'Home');
  await expect.poll(unreadable, wait).toEqual([undefined]);
  // Its agents are with it again, but for one that the laptop had taken over.
  const agentsOf = async (pc: typeof home) =>
    (await pc.call('agents.list')).flatMap(({ name, deviceId }) => (deviceId ? [] : name)).sort();
  await expect.poll(() => agentsOf(laptop), wait).toEqual(['Ben', 'Ida']);
  await expect.poll(() => agentsOf(again), wait).toEqual(['Manager']);
  const atHome = async () => (await laptop.call('agents.list')).find(({ id }) => id === manager?.id)?.homes;
  const pcs = (await again.call('devices.list')).filter(({ status }) => status === 'online');
  await expect.poll(async () => (await atHome())?.toSorted()).toEqual(pcs.map(({ id }) => id).sort());
}, 120_000);
