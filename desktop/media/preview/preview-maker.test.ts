import { existsSync, readdirSync, readFileSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { storedFilePath } from '../../../machine/files/stored-file-path.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { FakeWorkshops } from '../../platform/fake/fake-workshops.ts';
import { previewBitrate, previewSize } from '../page/make-preview.ts';
import { PreviewMaker } from './preview-maker.ts';

const fileId = 'cd'.repeat(32);
const video = Buffer.alloc(600, '\0\0\0\0ftyp');
const report = { mime: 'video/mp4', width: 1280, height: 720, durationMs: 5000, size: 600 };

function playMaker() {
  const folder = tempFolder();
  const dir = join(folder, 'previews');
  const timers = new ManualTimers(new ManualClock());
  const pages = new FakeWorkshops();
  const blobsDir = join(folder, 'blobs');
  const maker = new PreviewMaker({ open: pages.open, timers, blobsDir, dir, script: async () => '', log() {} });
  writeFiles(folder, { [storedFilePath('blobs', fileId)]: 'video' });
  return {
    dir,
    folder,
    maker,
    pages,
    timers,
    files: () => readdirSync(dir),
  };
}

test('a preview is written from front to back, and kept only when it is what its page says', async () => {
  const { maker, pages, files } = playMaker();
  const begun = maker.preview({ fileId });
  await expect.poll(() => pages.address).toContain('/job/1/');
  expect(await pages.post('out?at=0', video.subarray(0, 300))).toBe(204);
  expect(await pages.post('out?at=0', video.subarray(0, 300))).toBe(409);
  expect(await pages.post('out?at=300', video.subarray(300))).toBe(204);
  expect(await pages.post('done', report)).toBe(204);
  const made = await begun;
  expect(made).toMatchObject(report);
  expect(readFileSync(made.file)).toEqual(video);
  const wrong = [{ size: 601 }, { height: 721 }, { mime: 'video/webm' }, { durationMs: 960_001 }];
  for (const [at, part] of wrong.entries()) {
    const refused = maker.preview({ fileId });
    refused.catch(() => {});
    await expect.poll(() => pages.address).toContain(`/job/${at + 2}/`);
    await pages.post('out?at=0', video);
    expect(await pages.post('done', { ...report, ...part }), JSON.stringify(part)).toBe(400);
    await expect(refused).rejects.toMatchObject({ code: 'bad_request' });
  }
  expect(files()).toHaveLength(1);
});

test('a page may take long, but not be silent', async () => {
  const { maker, pages, timers, files } = playMaker();
  const made = maker.preview({ fileId }).catch((error) => error);
  await expect.poll(() => pages.address).toContain('/job/1/');
  for (let at = 0; at < 3; at++) {
    await timers.pass(89_000);
    expect(await pages.post('progress')).toBe(204);
  }
  await timers.pass(90_000);
  expect(await made).toMatchObject({ code: 'timeout', message: 'The preview made no progress for 90 s.' });
  expect(files()).toEqual([]);
});

test('what a crash left behind goes with the first job, and nothing else', async () => {
  const { folder, dir, maker, pages } = playMaker();
  const [old, fresh, other] = [`preview-${'a'.repeat(16)}.tmp`, `preview-${'b'.repeat(16)}.tmp`, 'film-preview.mp4'];
  const hoursAgo = (hours: number) => Date.now() / 1000 - hours * 3600;
  for (const [name, hours] of [
    [old, 7],
    [fresh, 1],
    [other, 7],
  ] as const) {
    writeFiles(folder, { [`previews/${name}`]: '' });
    utimesSync(join(dir, name), hoursAgo(hours), hoursAgo(hours));
  }
  maker.preview({ fileId }).catch(() => {});
  await expect.poll(() => pages.address).toContain('/job/1/');
  expect([old, fresh, other].map((name) => existsSync(join(dir, name)))).toEqual([false, true, true]);
  maker.dispose();
});

test('a preview is small enough, with even sides and a bit rate to match', () => {
  const cases: [number, number, number, number, number][] = [
    [1920, 1080, 1280, 720, 2_500_000],
    [1080, 1920, 720, 1280, 2_500_000],
    [640, 360, 640, 360, 800_000],
    [1000, 750, 960, 720, 1_875_000],
    [721, 405, 722, 406, 800_000],
  ];
  for (const [fromWidth, fromHeight, width, height, bitrate] of cases) {
    const size = previewSize({ width: fromWidth, height: fromHeight }, 720);
    expect([size, previewBitrate(size)]).toEqual([{ width, height }, bitrate]);
  }
});
