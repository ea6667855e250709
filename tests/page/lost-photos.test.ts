import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ownPcs } from '../devices/two-pcs.ts';
import { launchRuntime } from '../support/runtime.ts';
import { openPage } from './browser.ts';

test('a backup says which photos it lacks, and nobody removes a PC without reading which go with it, or before they are copied', async () => {
  const [home, laptop] = await ownPcs();
  // As on a disk that takes nothing.
  const parts = join(home.data, 'blobs', 'tmp');
  rmSync(parts, { recursive: true, force: true });
  writeFileSync(parts, '');
  const { id: conversationId } = await laptop.call('chats.create', { title: 'Holidays', agentIds: [] });
  for (const name of ['Beach', 'Harbour']) {
    const dataBase64 = Buffer.alloc(50_000, name).toString('base64');
    const { id: fileId } = await laptop.call('files.upload', { name: `${name}.jpg`, dataBase64 });
    await laptop.call('messages.send', { conversationId, body: name, attachments: [{ fileId }] });
  }
  await expect.poll(async () => (await home.call('chats.list')).some(({ id }) => id === conversationId)).toBe(true);
  await expect.poll(async () => (await home.call('messages.list', { conversationId })).length).toBe(2);

  const page = await openPage(home, { route: '/settings/about' });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Back up').click();
  await page.getByText('without 2 photos and files that lie on Laptop').waitFor();

  const dialog = page.getByRole('dialog');
  const ask = async () => {
    await page.evaluate(() => (location.hash = '/settings/devices'));
    await button('More for Laptop').click();
    await page.getByRole('menuitem', { name: 'Remove' }).click();
  };
  await ask();
  await dialog.getByText('2 photos and files could not be copied, and are lost with Laptop').waitFor();
  await dialog.getByRole('button', { name: 'Remove', exact: true }).click();
  await dialog.getByText('Lose 2 photos and files?').waitFor();
  await dialog.getByRole('button', { name: 'Cancel' }).click();

  await laptop.stop('SIGKILL');
  await expect
    .poll(async () => (await home.call('devices.list')).some(({ status }) => status === 'offline'))
    .toBe(true);
  await ask();
  await dialog.getByText('2 photos and files are lost with Laptop: only it has them').waitFor();
  await dialog.getByRole('button', { name: 'Cancel' }).click();

  rmSync(parts);
  await launchRuntime({ data: laptop.data, env: laptop.env, peer: 'lan' });
  await expect
    .poll(async () => (await home.call('devices.list')).every(({ status }) => status === 'online'), { timeout: 30_000 })
    .toBe(true);
  await ask();
  await dialog.getByText('2 photos and files that only Laptop had are copied here.').waitFor();
  await dialog.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect.poll(async () => (await home.call('devices.list')).map(({ name }) => name)).not.toContain('Laptop');
}, 180_000);
