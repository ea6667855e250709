import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../common/json.ts';
import { hourMs, secondMs } from '../../common/time/durations.ts';
import { storedFilePath } from '../../machine/files/stored-file-path.ts';
import { writeFiles } from '../../tests/support/folder-files.ts';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { FakeWorkshops } from '../platform/fake/fake-workshops.ts';
import type { Serve } from '../platform/shell.ts';
import { MediaAnalyzer } from './analyzer/media-analyzer.ts';
import { PreviewMaker } from './preview/preview-maker.ts';

// For a long run: RUNS=2000 FIRST_RUN=1000 npx vitest run --project modules desktop/media/random-jobs
const [count, first] = [Number(process.env.RUNS ?? 10), Number(process.env.FIRST_RUN ?? 1)];

const fileId = 'cd'.repeat(32);
const picture = readFileSync(new URL('../../runtime/media/samples/picture.jpg', import.meta.url));
const film = Buffer.alloc(600, '\0\0\0\0ftyp');
/** What pages send. Now and then one sends it to another place. */
const posts: [place: string, body: Buffer | string][] = [
  ['samples', '{"durationMs":4,"width":48,"height":32,"samples":[{"atMs":1,"change":1,"dark":false}]}'],
  ['frame?at=1', picture],
  ['pcm?at=0', film],
  ['image', picture],
  ['out?at=0', film],
  ['done', '{"durationMs":4,"width":48,"height":32,"mime":"video/mp4","size":600}'],
];
const ends = ['done', 'fail', 'out?at=600', 'elsewhere'];
const requests = [{ fileId }, { fileId, frames: 1 }, { fileId, mime: 'video/mp4' }, { fileId: 'ab'.repeat(32) }, {}];

async function playJobs(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const pick = <T>(from: readonly T[]) => from[random(from.length)] as T;
  const folder = tempFolder();
  writeFiles(folder, { [storedFilePath('blobs', fileId)]: '0123456789' });
  const timers = new ManualTimers(new ManualClock());
  const windows = [new FakeWorkshops(), new FakeWorkshops()];
  const [dir, blobsDir] = [join(folder, 'previews'), join(folder, 'blobs')];
  const options = (pages = new FakeWorkshops()) => ({
    open: async (serve: Serve) => (random(5) === 0 ? Promise.reject(new Error('No browser')) : pages.open(serve)),
    timers,
    blobsDir,
    script: async () => '',
  });
  const analyzer = new MediaAnalyzer(options(windows[0]));
  const previews = new PreviewMaker({ ...options(windows[1]), dir, log() {} });
  const made: string[] = [];
  let open = 0;
  const begin = (job: Promise<object>) => {
    open++;
    const end = (result: object) => {
      open--;
      if ('file' in result) made.push(basename(String(result.file)));
      if (result instanceof Error) expect(result, `seed ${seed}`).toHaveProperty('code');
    };
    void job.then(end, end);
  };
  const jobs = [analyzer.analyze, analyzer.audio, analyzer.image].map((job) => job.bind(analyzer));
  const steps = [
    () => begin(pick<(request: JsonObject) => Promise<object>>(jobs)(pick(requests))),
    () => begin(previews.preview(pick(requests))),
    () => random(3) === 0 && pick(windows).crash(),
    () => timers.pass(random(12) * secondMs),
    () => new Promise((resolve) => setTimeout(resolve, random(3))),
  ];
  for (let step = 0; step < 200; step++) {
    const pages = pick(windows);
    if (random(3) === 0) await pick(steps)();
    else if (pages.address) {
      const [place, body] = pick(posts);
      await pages.ask(random(20) === 0 ? pick(ends) : place, { method: 'POST', body });
    }
  }
  const passTime = async () => {
    await timers.pass(hourMs);
    return open;
  };
  await expect.poll(passTime, { message: `jobs that never end, seed ${seed}` }).toBe(0);
  await timers.pass(hourMs);
  for (const { opened, closed } of windows) expect(closed, `windows, seed ${seed}`).toBe(opened);
  expect(existsSync(dir) ? readdirSync(dir).sort() : [], `files, seed ${seed}`).toEqual(made.sort());
}

test('whatever a page does, every job ends and leaves no window and no file behind', async () => {
  for (let seed = first; seed < first + count; seed++) await playJobs(seed);
});
