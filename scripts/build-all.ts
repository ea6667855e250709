import { cp, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { writeBundleCache } from '../runtime/bundle/compile-bundle.ts';
import { buildPage } from './build-page.ts';
import { distDir, otClient, projectDir, resourcesDir, runtimeCli } from './folders.ts';

/** Writes `dist/` afresh: the runtime with its `ot` client, the page it serves and the files shipped with both. */
export async function buildAll(): Promise<void> {
  await rm(distDir, { recursive: true, force: true });
  await Promise.all([
    bundle('runtime/bundle/run-bundle.ts', runtimeCli),
    bundleRuntime(join(distDir, 'runtime', 'runtime.cjs')),
    bundle('runtime/ot/client/ot.ts', otClient),
    bundle('runtime/memory/vectors/local/embedding-worker.ts', join(distDir, 'runtime', 'embedding-worker.js')),
    bundle('scripts/start.ts', join(distDir, 'start.js')),
    buildPage(),
    cp(resourcesDir, join(distDir, 'resources'), { recursive: true }),
  ]);
}

/** V8 takes a compile cache for a function only, so this one bundle is no ES module, and requires what it imports. */
async function bundleRuntime(outfile: string): Promise<void> {
  await bundle('runtime/runtime-cli.ts', outfile, {
    format: 'cjs',
    define: { 'import.meta.url': 'moduleUrl' },
    supported: { 'dynamic-import': false, 'template-literal': false },
  });
  await writeFile(outfile, asAscii(await readFile(outfile, 'utf8')));
  writeBundleCache(outfile);
}

/**
 * One typographic quote makes V8 hold all of the code at twice its size, and read it far slower. esbuild escapes such
 * letters in strings, which it makes of all templates here. What is left stands in patterns and comments.
 */
function asAscii(code: string): string {
  return code.replace(/[^\0-\x7f]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

async function bundle(entry: string, outfile: string, options?: BuildOptions): Promise<void> {
  await build({
    entryPoints: [join(projectDir, entry)],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    sourcemap: true,
    logLevel: 'warning',
    ...options,
  });
}
