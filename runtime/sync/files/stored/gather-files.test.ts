import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import { attachmentOf } from '../../../../common/records/message.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { hourMs, minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { ManualTimers } from '../../../../tests/support/manual-timers.ts';
import { FileRepo } from '../../../media/store/file-repo.ts';
import { ownPcs } from '../harness/own-pcs.test-support.ts';
import { copyFromPcs } from './bring-here.ts';
import { FileGatherer } from './gather-files.ts';
import { StandBack } from './stand-back.ts';

/** The laptop has photos in a chat, of which this PC has the lines alone. */
async function laptopWithPhotos(names: string[]) {
  const { home, laptop, link } = await ownPcs();
  const [here, there] = [home.services, laptop.services];
  const disk = { free: 1e12 };
  const timers = new ManualTimers(here.clock);
  const gatherer = new FileGatherer(here, timers, () => disk.free);
  here.sync.gatherer = gatherer;
  vi.spyOn(here.sync.links, 'hasHeard').mockImplementation(() => link.isUp);
  onTestFinished(gatherer.start());
  const conversationId = here.chats.create({ title: 'Holidays', agentIds: [], createdBy: humanId }).id;
  const photos: Record<string, string> = {};
  for (const name of names) {
    there.clock.advance(minuteMs);
    const file = await there.files.put(Buffer.from(`Photo ${name}`), `${name}.jpg`);
    photos[name] = file.id;
    new FileRepo(here.db).insert(file);
    here.chats.send({ conversationId, authorId: humanId, body: '', attachments: [attachmentOf(file)] });
  }
  const came: string[] = [];
  vi.spyOn(here.media, 'arrived').mockImplementation(
    (id) => void came.push(names.find((name) => photos[name] === id) ?? id),
  );
  const pass = async (ms: number) => {
    await timers.pass(ms);
    await gatherer.idle();
  };
  return { here, there, link, disk, photos, came, pass };
}

test('photos of the other PC come by themselves, the newest first; one that fails holds up none, and comes later', async () => {
  const { there, photos, came, pass } = await laptopWithPhotos(['old', 'torn', 'new']);
  const torn = there.files.path(photos.torn ?? '');
  writeFileSync(torn, 'Something else');
  await pass(5 * secondMs);
  expect(came).toEqual(['new', 'old']);
  writeFileSync(torn, 'Photo torn');
  await pass(hourMs);
  expect(came).toEqual(['new', 'old', 'torn']);
});

test('of a full disk nothing is taken, but it is known what goes with the other PC, until a person has it copied', async () => {
  const { here, disk, link, came, pass } = await laptopWithPhotos(['one', 'two']);
  disk.free = 100 * mebibyte;
  await pass(hourMs);
  link.isUp = false;
  expect([came, here.sync.elsewhere.aloneOn('pc-2').length]).toEqual([[], 2]);
  expect(await copyFromPcs(here, ['pc-2'])).toEqual({ left: 2, isOver: true });
  link.isUp = true;
  expect(await copyFromPcs(here, ['pc-2'])).toEqual({ left: 0, isOver: true });
  expect(here.sync.elsewhere.aloneOn('pc-2')).toEqual([]);
});

test('what came of a file before a cut is still there after a long while, and goes when nothing needs it', async () => {
  const { here, disk, photos, pass } = await laptopWithPhotos(['one']);
  disk.free = 0;
  await pass(hourMs);
  const parts = [photos.one, '0'.repeat(64)].map((id) => join(here.paths.blobs, 'tmp', `${id}.part`));
  mkdirSync(join(here.paths.blobs, 'tmp'), { recursive: true });
  for (const part of parts) {
    writeFileSync(part, 'Half');
    utimesSync(part, 1, 1);
  }
  here.files.reconcileOrphans();
  await here.files.reclaimer.idle();
  expect(parts.map((part) => existsSync(part))).toEqual([true, false]);
});

test('a PC is no safe place for a photo when it goes too, or is too old to say what it has', async () => {
  const { here, disk, pass } = await laptopWithPhotos(['one']);
  disk.free = 0;
  const [laptop] = here.pcs.own();
  const attic = { ...laptop!, id: 'attic' };
  vi.mocked(here.pcs.own).mockImplementation((isMeant = () => true) => [laptop!, attic].filter(isMeant));
  const { call } = here.devices;
  const olderAttic: typeof call = async (to, ...asked) => {
    if (to === 'attic') throw new OstrelError('bad_request', 'Unknown file sync request.');
    return call(to, ...asked);
  };
  const asked = vi.spyOn(here.devices, 'call').mockImplementation(olderAttic);
  await pass(hourMs);
  const { elsewhere } = here.sync;
  const lost = () => [['pc-2'], ['attic'], ['pc-2', 'attic']].map((ids) => elsewhere.aloneOn(...ids).length);
  expect(lost()).toEqual([1, 0, 1]);
  asked.mockRestore();
  await pass(hourMs);
  expect(lost()).toEqual([0, 0, 1]);
});

/** `there` has three pictures in its library, and `here` copies of them. */
async function laptopWithLibrary() {
  const { here, there, pass } = await laptopWithPhotos([]);
  const put = (name: string) => there.files.put(Buffer.from(name), `${name}.jpg`);
  const files = [await put('kept'), await put('dropped'), await put('lost')] as const;
  for (const { id } of files) there.media.library.keep(id);
  await pass(hourMs);
  const areHere = () => files.map(({ id }) => existsSync(here.files.path(id)));
  expect(areHere()).toEqual([true, true, true]);
  return { here, there, pass, files, areHere };
}

test('what was added to the library of the other PC lies here too, until it is deleted there, and in this one once that PC is removed', async () => {
  const { here, there, pass, files, areHere } = await laptopWithLibrary();
  const [kept, dropped, lost] = files;
  there.media.delete(dropped.id);
  // As after a restore, or damage.
  there.db.run('DELETE FROM media WHERE file_id = ?', [lost.id]);
  await pass(2 * hourMs);
  await here.files.reclaimer.idle();
  expect(areHere()).toEqual([true, false, true]);
  expect(here.media.library.get(kept.id)).toBeUndefined();
  here.db.run(
    "INSERT INTO devices (id, name, kind, role, fingerprint, status) VALUES ('pc-2', 'PC 2', 'pc', 'home', '2', 'revoked')",
  );
  here.pcs.emit('pc-2');
  expect([kept, lost].map(({ id }) => here.media.library.get(id)?.name)).toEqual(['kept.jpg', 'lost.jpg']);
});

test.each(['[{"fileId":"', '{}', ''])('a list of the library that comes as %j deletes nothing here', async (list) => {
  const { here, pass, areHere } = await laptopWithLibrary();
  const answer = { data: Buffer.from(list).toString('base64'), size: list.length };
  vi.spyOn(here.devices, 'call').mockImplementation(async () => answer as never);
  await pass(2 * hourMs);
  await here.files.reclaimer.idle();
  expect(areHere()).toEqual([true, true, true]);
});

test('what was just added to the library of the other PC stays here, where its bytes may lie alone', async () => {
  const { here, there, pass } = await laptopWithPhotos([]);
  await pass(hourMs);
  const [kept, other] = [
    await here.files.put(Buffer.from('kept'), 'a.jpg'),
    await here.files.put(Buffer.from('b'), 'b.jpg'),
  ];
  new FileRepo(there.db).insert(kept);
  there.media.record(kept, undefined);
  there.media.library.keep(kept.id);
  const left = async () => {
    here.clock.advance(hourMs);
    here.files.reclaim([kept.id, other.id]);
    await here.files.reclaimer.idle();
    return [kept, other].map(({ id }) => existsSync(here.files.path(id)));
  };
  const asked = vi.spyOn(here.devices, 'call').mockRejectedValue(new Error('cut off'));
  expect(await left()).toEqual([true, true]);
  asked.mockRestore();
  expect(await left()).toEqual([true, false]);
});

test('a picture that is in the libraries of two PCs can be deleted in each', async () => {
  const { here, there, files } = await laptopWithLibrary();
  await here.files.put(Buffer.from('kept'), 'kept.jpg');
  here.media.library.keep(files[0].id);
  here.media.delete(files[0].id);
  expect(here.media.library.get(files[0].id)).toBeUndefined();
  expect(existsSync(there.files.path(files[0].id))).toBe(true);
});

test('a file that nobody waits for lets others go first, until somebody wants it too', async () => {
  let haveCome = () => {};
  let wanted: Promise<void> | undefined = new Promise((resolve) => (haveCome = resolve));
  const standBack = new StandBack(() => wanted);
  const get = vi.fn(async (offset: number) => offset);
  const { get: slowed } = standBack.slowed({ name: 'pc', most: 9, get });
  const first = slowed(1);
  await new Promise(setImmediate);
  expect(get).not.toHaveBeenCalled();
  wanted = undefined;
  haveCome();
  expect(await first).toBe(1);
  wanted = new Promise(() => {});
  const second = slowed(2);
  standBack.end();
  expect(await second).toBe(2);
});
