import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { mebibyte } from '../common/sizes.ts';
import { pdfLimits } from '../runtime/media/documents/pdf-text.ts';
import { pdfOf } from '../runtime/media/samples.test-support.ts';
import { maxPathBytes } from '../runtime/media/store/file-limits.ts';
import { sendFileBytes } from '../runtime/server/http/send-file.ts';
import { percentile, report, timeOf } from './measure.ts';
import { residentMb, withFolder, withRuntime } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const megabytes = maxPathBytes / mebibyte;

export async function run(): Promise<void> {
  await callsDuringPdf();
  await largestFile();
}

/** A PDF of 100 pages is attached, and the built runtime is called until it has the text. */
function callsDuringPdf(): Promise<void> {
  return withRuntime(async (runtime) => {
    const page = 'The tenant pays the rent on the first day.\n'.repeat(22);
    const dataBase64 = pdfOf(Array(100).fill(page)).toString('base64');
    const waitsUntil = async (done: () => boolean) => {
      const waits: number[] = [];
      for (; !done(); await sleep(5)) waits.push(await timeOf(() => runtime.call('chats.list')));
      return waits;
    };
    const restEnd = performance.now() + 2000;
    const atRest = await waitsUntil(() => performance.now() > restEnd);
    const pid = runtime.child.pid!;
    const before = residentMb(pid);

    const { id } = await runtime.call('files.upload', { name: 'lease.pdf', dataBase64 });
    const chat = (await runtime.call('chats.list')).find(({ settings }) => settings.direct);
    await runtime.call('messages.send', { conversationId: chat?.id, body: 'Read', attachments: [{ fileId: id }] });
    const deadline = performance.now() + 2 * pdfLimits.ms;
    const reading = await waitsUntil(() => {
      if (performance.now() > deadline) throw new Error('The PDF was not read.');
      return runtime.withData((db) => db.get('SELECT 1 FROM files WHERE length(text_preview) > 90000')) !== undefined;
    });
    for (const [name, percent] of Object.entries({ median: 50, slowest: 100 })) {
      const label = `${name} of ${reading.length} calls while a 100-page PDF is read`;
      report(
        'ms',
        { label, value: percentile(reading, percent) },
        { label: 'at rest', value: percentile(atRest, percent) },
      );
    }
    report('MB', { label: 'memory after that turn', value: residentMb(pid) }, { label: 'before', value: before });
  });
}

/** The largest file that the store takes, in and out. */
function largestFile(): Promise<void> {
  return withFolder((folder) =>
    withServices(folder, async ({ files }) => {
      const source = join(folder, 'large.bin');
      writeFileSync(source, '');
      truncateSync(source, maxPathBytes);
      const copy = () =>
        measured(() => hashAndWrite(source, join(folder, 'copy'))).finally(() => rmSync(join(folder, 'copy')));
      // Whoever writes first pays for the disk's and the cache's fresh pages.
      await copy();
      const bare = await copy();
      let blob = '';
      const stored = await measured(async () => {
        blob = files.path((await files.putPath(source)).id);
      });
      const served = await measured(() => serveOnce(blob));

      for (const [label, ours] of Object.entries({ 'store 4 GiB': stored, 'serve it': served })) {
        const baseline = 'bare hashing and writing';
        report('MB/s', { label, value: ours.rate }, { label: baseline, value: bare.rate });
        report('MB', { label: 'memory grows by', value: ours.growth }, { label: baseline, value: bare.growth });
      }
    }),
  );
}

async function measured(work: () => Promise<unknown>): Promise<{ rate: number; growth: number }> {
  const before = process.memoryUsage.rss();
  let peak = before;
  const watch = setInterval(() => {
    peak = Math.max(peak, process.memoryUsage.rss());
  }, 20);
  const ms = await timeOf(work);
  clearInterval(watch);
  return { rate: (megabytes * 1000) / ms, growth: (peak - before) / mebibyte };
}

function hashAndWrite(source: string, target: string): Promise<void> {
  const hash = createHash('sha256');
  const pieces = createReadStream(source, { highWaterMark: mebibyte }).on('data', (piece) => hash.update(piece));
  return pipeline(pieces, createWriteStream(target, { flush: true }));
}

async function serveOnce(path: string): Promise<void> {
  const server = createServer((_, response) => sendFileBytes(response, path, 0, maxPathBytes - 1));
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { body } = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  await body?.pipeTo(new WritableStream());
  server.close();
}
