import { cp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';
import { buildPage } from './build-page.ts';
import { distDir, otClient, projectDir, resourcesDir, runtimeCli } from './folders.ts';

/** Writes `dist/` afresh: the runtime with its `ot` client, the page it serves and the files shipped with both. */
export async function buildAll(): Promise<void> {
  await rm(distDir, { recursive: true, force: true });
  await Promise.all([
    bundle('runtime-cli.ts', runtimeCli),
    bundle('ot/client/ot.ts', otClient),
    bundle('memory/vectors/local/embedding-worker.ts', join(distDir, 'runtime', 'embedding-worker.js')),
    buildPage(),
    cp(resourcesDir, join(distDir, 'resources'), { recursive: true }),
  ]);
}

async function bundle(entry: string, outfile: string): Promise<void> {
  await build({
    entryPoints: [join(projectDir, 'runtime', entry)],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    sourcemap: true,
    logLevel: 'warning',
  });
}
