import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { sha256Hex } from '../encodings.ts';
import { HashThreads, mostThreads } from './hash-threads.ts';

test('more files than threads are each hashed whole, and one that cannot be read holds up none', async () => {
  const folder = tempFolder();
  const workerFile = join(folder, 'worker.mjs');
  const entry = fileURLToPath(new URL('hash-worker.ts', import.meta.url));
  await build({ entryPoints: [entry], outfile: workerFile, bundle: true, platform: 'node', format: 'esm' });
  const threads = new HashThreads(pathToFileURL(workerFile));
  const contents = Array.from({ length: 3 * mostThreads }, (_, n) => Buffer.alloc(1_500_000 + n, `words ${n}`));
  const paths = contents.map((bytes, n) => {
    writeFileSync(join(folder, `${n}`), bytes);
    return join(folder, `${n}`);
  });
  const hashes = await Promise.all([folder, join(folder, 'gone'), ...paths].map((path) => threads.sha256(path)));
  expect(hashes).toEqual([undefined, undefined, ...contents.map(sha256Hex)]);
});

test('without a thread the caller is told at once', async () => {
  const threads = new HashThreads(pathToFileURL(join(tempFolder(), 'none.js')));
  expect(await Promise.all(['a', 'b'].map((path) => threads.sha256(path)))).toEqual([undefined, undefined]);
});
