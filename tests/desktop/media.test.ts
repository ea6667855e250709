import { copyFileSync, mkdirSync, readFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createMediaWorkers } from '../../desktop/media/media-workers.ts';
import { Workshops } from '../../desktop/platform/chromium/workshops.ts';
import { sha256Hex } from '../../machine/encodings.ts';
import { storedFilePath } from '../../machine/files/stored-file-path.ts';
import { sample } from '../../runtime/media/samples.test-support.ts';
import { writeFiles } from '../../runtime/tools/tools.test-support.ts';
import { distDir } from '../../scripts/folders.ts';
import { toolsOf } from '../support/call-tool.ts';
import { emptyEnvironment } from '../support/empty-machine.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { testCompany } from '../support/test-company.ts';

function startWorkers() {
  const data = tempFolder();
  const env = emptyEnvironment(join(data, 'home'));
  const workshops = new Workshops({ env, profile: join(data, 'browser') });
  const workers = createMediaWorkers({
    shell: { openWorkshop: (options) => workshops.open(options) },
    data,
    pageScripts: join(distDir, 'desktop', 'page'),
    log() {},
  });
  onTestFinished(async () => {
    workers.dispose();
    await workshops.close();
  });
  return {
    ...workers,
    /** Puts a sample into the company's file store. */
    store(name: string): string {
      const sample = new URL(`../../runtime/media/samples/${name}`, import.meta.url);
      const id = sha256Hex(readFileSync(sample));
      const path = storedFilePath(join(data, 'blobs'), id);
      mkdirSync(dirname(path), { recursive: true });
      copyFileSync(sample, path);
      return id;
    },
  };
}

test('the browser reads stored videos, recordings and pictures', async () => {
  const { media, store } = startWorkers();
  const film = store('film.mp4');
  const { frames, ...video } = await media.analyze({ fileId: film, frames: 3 });
  expect(video).toMatchObject({ durationMs: 1000, width: 48, height: 32 });
  expect(frames.map(({ width, mime }) => [width, mime])).toEqual(Array(3).fill([48, 'image/jpeg']));
  await expect(media.analyze({ fileId: store('sound.mp3') })).rejects.toThrow('This file has no picture, only sound.');

  await expect(media.analyze({ fileId: store('phone.mp4') })).rejects.toThrow('codec is not supported');

  const sound = await media.audio({ fileId: store('sound.m4a'), startMs: 500 });
  expect(sound).toMatchObject({ durationMs: 1000, startMs: 500, partial: false });
  expect(sound.pcm.length).toBe(16_000);
  const levels = new Int16Array(sound.pcm.buffer, 0, 8000);
  expect(Math.max(...levels)).toBeGreaterThan(1000);

  const region = { x: 0.5, y: 0, w: 0.5, h: 1 };
  const picture = await media.image({ fileId: store('picture.webp'), region });
  expect(picture).toMatchObject({ width: 24, height: 32, mime: 'image/jpeg' });

  const preview = await media.preview({ fileId: film, mime: 'video/mp4' });
  expect(preview).toMatchObject({ width: 48, height: 32, durationMs: 1000, mime: 'video/mp4' });
  expect(readFileSync(preview.file).length).toBe(preview.size);
});

test('an agent’s letter is printed with its signature', async () => {
  const { printPdf } = startWorkers();
  const { services, mara } = await testCompany();
  Object.assign(services.host, { printPdf });
  writeFiles(services.paths.workspace, { 'letters/signature.png': sample('picture.png') });
  const content = '# Dear Ben\n\nThe rent is paid.\n\n![](signature.png)\n\nMara';
  const { text } = await toolsOf(services, mara)('files.write', { path: 'letters/letter.pdf', content });
  expect(text).toMatch(/^Wrote letters\/letter.pdf \(.*, 1 page\)\.$/);
  const pdf = readFileSync(join(services.paths.workspace, 'letters/letter.pdf'), 'latin1');
  expect(pdf).toMatch(/\/Subtype \/Image\s*\/Width 48\s*\/Height 32/);
});

test('a printed document runs no script and reaches nothing outside', async () => {
  const { printPdf } = startWorkers();
  let visits = 0;
  const outside = createServer((socket) => {
    visits++;
    socket.destroy();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void outside.close());
  await new Promise((resolve) => outside.once('listening', resolve));
  const place = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;
  const print = (inside: string) => printPdf(`<!doctype html><title>Letter</title>${inside}`);
  const plain = await print('<p>One page</p>');
  const hostile = await print(`
    <link rel="preconnect" href="${place}"><link rel="stylesheet" href="${place}/a.css">
    <meta http-equiv="refresh" content="0;url=${place}/refresh">
    <img src="${place}/a.png"><iframe src="${place}/frame"></iframe>
    <script>document.body.innerHTML = '<div style="height: 9000px">Many pages</div>'</script>`);
  const pages = (pdf: Uint8Array) =>
    Buffer.from(pdf)
      .toString('latin1')
      .match(/\/Type \/Page\b/g)?.length;
  expect([pages(plain), pages(hostile), visits]).toEqual([1, 1, 0]);
});
