import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { storedFilePath } from '../../../machine/files/stored-file-path.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { FakeWorkshops } from '../../platform/fake/fake-workshops.ts';
import { MediaAnalyzer } from './media-analyzer.ts';
import { pickKeyframes } from './pick-keyframes.ts';

const fileId = 'cd'.repeat(32);
const picture = readFileSync(new URL('../../../runtime/media/samples/picture.jpg', import.meta.url));
const sampled = (atMs: number, change = 0, dark = false) => ({ atMs, change, dark });
const refused = (code: string, message: unknown) => expect.objectContaining({ code, message });

function playAnalyzer() {
  const folder = tempFolder();
  const timers = new ManualTimers(new ManualClock());
  const pages = new FakeWorkshops();
  const analyzer = new MediaAnalyzer({ open: pages.open, timers, blobsDir: folder, script: async () => 'script' });
  writeFiles(folder, { [storedFilePath('.', fileId)]: '0123456789' });
  return {
    pages,
    timers,
    analyzer,
    folder,
    /** Until the job's page is loaded. */
    async begun(number: number): Promise<void> {
      await expect.poll(() => pages.address).toContain(`/job/${number}/`);
    },
  };
}

test('a request that is out of bounds is refused before anything opens', async () => {
  const { analyzer, pages } = playAnalyzer();
  const cases: ['analyze' | 'audio' | 'image', JsonObject, RegExp][] = [
    ['analyze', { fileId: '../../x' }, /Invalid file id/],
    ['analyze', { fileId, frames: 13 }, /Ask for 1 to 12 frames/],
    ['audio', { fileId, startMs: Number.NaN }, /startMs must be/],
    ['image', { fileId, maxPx: 1569 }, /to 1568/],
    ['image', { fileId, cover: [{ x: 0.9, y: 0, w: 0.2, h: 1 }] }, /Each cover rectangle/],
    ['image', { fileId, cover: [{ x: Number.NaN, y: 0, w: 1, h: 1 }] }, /Each cover rectangle/],
    ['image', { fileId, region: 'all' }, /The region must be/],
  ];
  for (const [kind, request, message] of cases) {
    await expect(analyzer[kind](request)).rejects.toEqual(refused('bad_request', expect.stringMatching(message)));
  }
  expect(pages.opened).toBe(0);
});

test('a video gives the frames that were asked for, and its page nothing else', async () => {
  const { analyzer, pages, begun } = playAnalyzer();
  const made = analyzer.analyze({ fileId, frames: 2 });
  await begun(1);
  expect(await pages.post('frame?at=0', picture)).toBe(409);
  expect(await pages.post('pcm?at=0', picture)).toBe(404);
  const report = { durationMs: 9000, width: 48, height: 32, samples: [sampled(0), sampled(4000), sampled(8000)] };
  const { body } = await pages.ask('samples', { method: 'POST', body: JSON.stringify(report) });
  expect(JSON.parse(String(body))).toEqual({ times: [0, 8000] });
  expect(await pages.post('frame?at=4000', picture)).toBe(409);
  expect(await pages.post('frame?at=8000', picture)).toBe(204);
  expect(await pages.post('frame?at=8000', picture)).toBe(409);
  expect(await pages.post('done')).toBe(204);
  expect(await made).toMatchObject({ durationMs: 9000, frames: [{ atMs: 8000, width: 48, mime: 'image/jpeg' }] });

  const tooLarge = analyzer.analyze({ fileId, edge: 64 });
  await begun(2);
  await pages.post('samples', { ...report, samples: [sampled(0)] });
  const claimed = Buffer.from(picture);
  const frame = claimed.indexOf(Buffer.from([0xff, 0xc0]));
  claimed.writeUInt16BE(800, frame + 7);
  expect(await pages.post('frame?at=0', claimed)).toBe(400);
  await expect(tooLarge).rejects.toMatchObject({ message: 'A frame of this video could not be encoded.' });
});

test('sound arrives in order, and never more than was asked for', async () => {
  const { analyzer, pages, begun } = playAnalyzer();
  const heard = analyzer.audio({ fileId, startMs: 2000, maxMs: 100 });
  await begun(1);
  expect(await pages.post('pcm?at=4', new Uint8Array(4))).toBe(409);
  expect(await pages.post('pcm?at=0', new Uint8Array(3200))).toBe(204);
  await pages.post('done', { durationMs: 1000 });
  expect(await heard).toMatchObject({ durationMs: 2100, partial: false, startMs: 2000 });
  const flooded = analyzer.audio({ fileId, maxMs: 100 });
  await begun(2);
  expect(await pages.post('pcm?at=0', new Uint8Array(6400))).toBe(400);
  await expect(flooded).rejects.toMatchObject({ code: 'bad_request' });
});

test('jobs run in turn, and neither a failure nor a late page harms the next one', async () => {
  const { analyzer, pages, timers, begun } = playAnalyzer();
  const jobs = Array.from({ length: 5 }, () => analyzer.audio({ fileId }).catch((error) => error));
  const other = analyzer.image({ fileId }).catch((error) => error);
  expect(await jobs[4]).toEqual(refused('conflict', expect.stringContaining('already')));
  await begun(1);
  const first = pages.address;
  await pages.post('fail', { reason: 'too-far' });
  expect(await jobs[0]).toEqual(refused('bad_request', expect.stringContaining('Only the first 60 minutes')));
  await begun(2);
  expect(await pages.post(`${first}done`, { durationMs: 1 })).toBe(410);
  await timers.pass(120_000);
  expect(await jobs[1]).toEqual(refused('timeout', 'Decoding the recording took longer than 120 s.'));
  await begun(3);
  pages.crash();
  expect(await jobs[2]).toEqual(refused('unavailable', expect.stringContaining('The sound decoder stopped')));
  await begun(4);
  expect(pages).toMatchObject({ opened: 4, closed: 3 });
  analyzer.dispose();
  for (const job of [jobs[3], other]) expect(await job).toEqual(refused('unavailable', 'The app is closing.'));
  expect(pages.closed).toBe(4);
});

test('a window serves the jobs that follow each other, and closes a quiet minute later', async () => {
  const { analyzer, pages, timers, begun } = playAnalyzer();
  for (const number of [1, 2]) {
    const job = analyzer.audio({ fileId });
    await begun(number);
    await pages.post('done', { durationMs: 5 });
    await job;
    await timers.pass(59_000);
  }
  expect(pages).toMatchObject({ opened: 1, closed: 0 });
  await timers.pass(1000);
  expect(pages.closed).toBe(1);
});

test('keyframes: the opening shot, strong changes that lie apart, then an even spread', () => {
  const even = Array.from({ length: 11 }, (_, at) => sampled(at * 1000));
  const changed = (...at: number[]) =>
    even.map((one, place) => (at.includes(place) ? { ...one, change: 0.5 + place / 100 } : one));
  const dark = even.map((one, at) => ({ ...one, dark: at < 3 }));
  const cases: [string, typeof even, number, number[]][] = [
    ['none', [], 3, []],
    ['one', even, 1, [0]],
    ['all', even.slice(0, 2), 6, [0, 1000]],
    ['spread', even, 3, [0, 5000, 10_000]],
    ['of two changes side by side the stronger', changed(6, 7), 3, [0, 7000, 10_000]],
    ['a dark opening', dark, 2, [0, 10_000]],
  ];
  for (const [name, samples, wanted, times] of cases) {
    expect(
      pickKeyframes(samples, wanted).map(({ atMs }) => atMs),
      name,
    ).toEqual(times);
  }
  expect(pickKeyframes(changed(7), 2)).toEqual([
    { atMs: 0, scene: false },
    { atMs: 7000, scene: true },
  ]);
});
