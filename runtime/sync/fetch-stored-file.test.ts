import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { attachmentOf } from '../../common/records/message.ts';
import { memoryLog } from '../../tests/support/memory-log.ts';
import { sample } from '../media/samples.test-support.ts';
import { FileRepo } from '../media/store/file-repo.ts';
import { fetchStoredFile, fetchUnknownFile } from './fetch-stored-file.ts';
import { ownPcs } from './files/harness/own-pcs.test-support.ts';

test('a stored file that was lost here comes from another PC, once for all who ask', async () => {
  const { home, laptop, link } = await ownPcs();
  const [here, there] = [home.services, laptop.services];
  const { id } = await here.files.put(Buffer.from('A picture'), 'picture.txt');
  await there.files.put(Buffer.from('A picture'), 'picture.txt');
  const path = here.files.path(id);
  rmSync(path);
  link.isUp = false;
  expect([await fetchStoredFile(here, id), existsSync(path)]).toEqual([false, false]);
  link.isUp = true;
  const calls = vi.spyOn(here.devices, 'call');
  expect(await Promise.all([fetchStoredFile(here, id), fetchStoredFile(here, id)])).toEqual([true, true]);
  expect([readFileSync(path, 'utf8'), calls.mock.calls.length]).toEqual(['A picture', 1]);

  rmSync(path);
  writeFileSync(there.files.path(id), 'Something else');
  Object.assign(here, { log: memoryLog() });
  expect([await fetchStoredFile(here, id), await fetchStoredFile(here, '../x'), existsSync(path)]).toEqual([
    false,
    false,
    false,
  ]);
});

test('a picture that this PC had cleaned away is there again once a line of another PC shows it', async () => {
  const { home, laptop } = await ownPcs();
  const here = home.services;
  const file = await laptop.services.files.put(sample('picture.png'), 'logo.png');
  await fetchUnknownFile(here, file.id);
  expect(here.files.get(file.id)).toBeUndefined();
  const conversationId = here.chats.create({ title: 'New', agentIds: [], createdBy: humanId }).id;
  here.chats.send({ conversationId, authorId: humanId, body: '', attachments: [attachmentOf(file)] });
  await fetchUnknownFile(here, file.id);
  expect(here.files.get(file.id)).toMatchObject({ name: 'logo.png', mime: 'image/png' });
  expect(here.media.library.get(file.id)?.conversationId).toBe(conversationId);
});

test('what a document is like is read once its bytes are here', async () => {
  const { home, laptop, link } = await ownPcs();
  const here = home.services;
  const file = await laptop.services.files.put(sample('letter.pdf'), 'letter.pdf');
  new FileRepo(here.db).insert(file);
  link.isUp = false;
  here.media.record(file);
  await here.media.idle();
  expect(here.media.library.get(file.id)?.pages).toBeUndefined();
  link.isUp = true;
  expect(await fetchStoredFile(here, file.id)).toBe(true);
  await here.media.idle();
  expect(here.media.library.get(file.id)?.pages).toBe(1);
});

test('what one PC has heard in a recording, another reads without hearing it again', async () => {
  const { home, laptop } = await ownPcs();
  const { id } = await home.services.files.put(sample('sound.wav'));
  await laptop.services.files.put(sample('sound.wav'));
  new FileRepo(laptop.services.db).setText(id, 'Call me back.');
  const heard = await home.services.stt.hearFile(id, { purpose: 'file', unasked: true });
  expect([heard.text, await home.services.files.text(id)]).toEqual(['Call me back.', 'Call me back.']);
});
