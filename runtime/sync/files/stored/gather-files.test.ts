import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { attachmentOf } from '../../../../common/records/message.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { hourMs, minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { ManualTimers } from '../../../../tests/support/manual-timers.ts';
import { FileRepo } from '../../../media/store/file-repo.ts';
import { ownPcs } from '../harness/own-pcs.test-support.ts';
import { copyFromPc } from './bring-here.ts';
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
  expect(await copyFromPc(here, 'pc-2')).toEqual({ left: 2, isOver: true });
  link.isUp = true;
  expect(await copyFromPc(here, 'pc-2')).toEqual({ left: 0, isOver: true });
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

test('what was added to the library of the other PC lies here too, until it goes there, and in this one once that PC is removed', async () => {
  const { here, there, pass } = await laptopWithPhotos([]);
  const [kept, dropped] = [
    await there.files.put(Buffer.from('Kept'), 'kept.jpg'),
    await there.files.put(Buffer.from('Dropped'), 'dropped.jpg'),
  ];
  for (const { id } of [kept, dropped]) there.media.library.keep(id);
  await pass(hourMs);
  const isHere = ({ id }: { id: string }) => existsSync(here.files.path(id));
  expect([kept, dropped].map(isHere)).toEqual([true, true]);
  there.media.delete(dropped.id);
  await pass(2 * hourMs);
  await here.files.reclaimer.idle();
  expect([kept, dropped].map(isHere)).toEqual([true, false]);
  expect(here.media.library.get(kept.id)).toBeUndefined();
  here.db.run(
    "INSERT INTO devices (id, name, kind, role, fingerprint, status) VALUES ('pc-2', 'PC 2', 'pc', 'home', '2', 'revoked')",
  );
  here.pcs.emit('pc-2');
  expect(here.media.library.get(kept.id)).toMatchObject({ name: 'kept.jpg' });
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
