import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ownPcs } from './two-pcs.ts';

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
