import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { mebibyte } from '../common/sizes.ts';
import { maxPathBytes } from '../runtime/media/store/file-limits.ts';
import { sendFileBytes } from '../runtime/server/http/send-file.ts';
import { report, timeOf } from './measure.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const megabytes = maxPathBytes / mebibyte;

/** The largest file that the store takes, in and out. */
export function run(): Promise<void> {
  return withFolder((folder) =>
    withServices(folder, async ({ files }) => {
      const source = join(folder, 'large.bin');
      writeFileSync(source, '');
      truncateSync(source, maxPathBytes);
      const bare = await measured(() => hashAndWrite(source, join(folder, 'copy')));
      rmSync(join(folder, 'copy'));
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
