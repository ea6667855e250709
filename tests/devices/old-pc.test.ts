import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { storedFilePath } from '../../machine/files/stored-file-path.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { joinAs, pcsOfOneNetwork } from './two-pcs.ts';

async function sendPhotos(pc: RuntimeProcess, count: number): Promise<string[]> {
  const folder = tempFolder();
  const { id: conversationId } = await pc.call('chats.create', { title: 'Holidays', agentIds: ['1.1.1'] });
  const ids: string[] = [];
  for (let nth = 0; nth < count; nth++) {
    const path = join(folder, `IMG_${nth}.jpg`);
    writeFileSync(path, Buffer.alloc(300_000, `photo ${nth} `));
    const { id } = await pc.call('files.uploadPath', { path });
    ids.push(id);
    await pc.call('messages.send', { conversationId, body: `Photo ${nth}`, attachments: [{ fileId: id }] });
  }
  return ids;
}

const lacking = (pc: RuntimeProcess, ids: string[]) =>
  ids.filter((id) => !existsSync(storedFilePath(join(pc.data, 'blobs'), id)));

test('a new PC has the photos of the old one before that is removed, though it was killed in between', async () => {
  const [old, bought] = (await pcsOfOneNetwork(['Dana', 'New'])) as [RuntimeProcess, RuntimeProcess];
  process.stderr.write(`begin ${performance.now()}\n`);
  const photos = await sendPhotos(old, 60);
  process.stderr.write(`sent ${performance.now()}\n`);
  await joinAs('owner', old, bought, 'New');
  process.stderr.write(`joined ${performance.now()}\n`);
  await expect.poll(() => lacking(bought, photos).length, { interval: 5, timeout: 30_000 }).toBeLessThan(60);
  await bought.stop('SIGKILL');
  process.stderr.write(`left ${lacking(bought, photos).length} ${performance.now()}\n`);
  const again = await launchRuntime({ data: bought.data, env: bought.env, peer: 'lan' });
  await expect.poll(() => lacking(again, photos).length, { timeout: 30_000 }).toBe(0);
  process.stderr.write(`all ${performance.now()}\n`);
});
