import { existsSync } from 'node:fs';
import { cp, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { systemErrorCode } from '../common/errors.ts';
import { modelRunnerFiles } from '../machine/files/turn-file.ts';
import { buildDesktop } from './build-desktop.ts';
import { buildPage } from './build-page.ts';
import { buildDir, distDir, projectDir, resourcesDir } from './folders.ts';
import { buildMark, markOfBuild, sourcesNow } from './sources.ts';
import { writeCompileCaches } from './write-compile-caches.ts';

/** Node.js starts these sooner than ES modules. */
const commonJs: BuildOptions = {
  format: 'cjs',
  define: { 'import.meta.url': 'moduleUrl' },
  banner: { js: "const moduleUrl = require('node:url').pathToFileURL(__filename).href;" },
};

/** Writes `dist/` afresh: the runtime with its `ot` client, the page it serves and the files shipped with both. */
export async function buildAll(): Promise<void> {
  // As it begins: what is edited meanwhile may not be in it.
  const sources = sourcesNow();
  await mkdir(buildDir);
  try {
    await Promise.all([
      bundle('runtime/bundle/run-bundle.ts', 'runtime/runtime-cli.js', commonJs),
      bundle('runtime/bundle/run-bundle.ts', 'runtime/desktop-runtime.js', commonJs),
      bundle('runtime/bundle/run-bundle.ts', 'runtime/write-cache.js', commonJs),
      bundleRuntime('runtime/runtime.cjs'),
      bundle('runtime/ot/client/ot.ts', 'runtime/ot.mjs'),
      bundle('runtime/devices/waking/sleeper.ts', 'runtime/sleeper.js', commonJs),
      bundle('meet/meet.ts', 'runtime/meet.js', commonJs),
      bundle('runtime/memory/vectors/local/embedding-worker.ts', 'runtime/embedding-worker.js', commonJs),
      bundle('machine/files/hash-worker.ts', 'runtime/hash-worker.js', commonJs),
      bundle('runtime/numbers/thread/merge-worker.ts', 'runtime/merge-worker.js', commonJs),
      bundle('runtime/storage/log-thread/log-worker.ts', 'runtime/log-worker.js', commonJs),
      bundle('runtime/storage/deleted-rows/rewrite-worker.ts', 'runtime/rewrite-worker.js', commonJs),
      bundle('desktop/hands/hands.ts', 'hands/hands.js'),
      bundle('desktop/hands/eyes/eyes-worker.ts', 'hands/eyes-worker.js'),
      bundle('scripts/start.ts', 'start.js'),
      buildPage(),
      bundleDesktop(),
      buildDesktop(),
      cp(resourcesDir, join(buildDir, 'resources'), { recursive: true }),
      copyModelRunner(),
      writeCommonJsMark(join(buildDir, 'runtime')),
    ]);
    await writeCompileCaches(process.execPath, join(buildDir, 'runtime'));
    await writeFile(join(buildDir, buildMark), markOfBuild(buildDir, sources));
    await exchange();
  } finally {
    await rm(buildDir, { recursive: true, force: true });
  }
}

async function writeCommonJsMark(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, 'package.json'), '{ "type": "commonjs" }\n');
}

async function copyModelRunner(): Promise<void> {
  const { resolve } = createRequire(import.meta.url);
  for (const file of modelRunnerFiles) await cp(resolve(`onnxruntime-web/${file}`), join(buildDir, 'turn', file));
}

/** A company that runs from `dist/` misses its files for two renames only, and another build may end at the same time. */
async function exchange(triesLeft = 9): Promise<void> {
  const old = `${buildDir}.old`;
  try {
    if (existsSync(distDir)) await rename(distDir, old);
    await rename(buildDir, distDir);
  } catch (error) {
    if (!triesLeft || !['ENOENT', 'ENOTEMPTY'].includes(systemErrorCode(error) ?? '')) throw error;
    await exchange(triesLeft - 1);
  } finally {
    await rm(old, { recursive: true, force: true });
  }
}

/** V8 takes a compile cache for a script only, so this one bundle is no ES module but a function of what it needs. */
async function bundleRuntime(name: string): Promise<void> {
  const outfile = join(buildDir, name);
  await bundle('runtime/runtime.ts', name, {
    format: 'cjs',
    sourcemap: false,
    define: { 'import.meta.url': 'moduleUrl' },
    supported: { 'dynamic-import': false, 'template-literal': false },
    banner: { js: '(function (require, module, moduleUrl) {' },
    footer: { js: '})' },
  });
  await writeFile(outfile, asAscii(await readFile(outfile, 'utf8')));
}

/**
 * One typographic quote makes V8 hold all of the code at twice its size, and read it far slower. esbuild escapes such
 * letters in strings, which it makes of all templates here. What is left stands in patterns and comments.
 */
function asAscii(code: string): string {
  return code.replace(/[^\0-\x7f]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

/** In pieces, so that the browser starts before the rest of the app is read. */
async function bundleDesktop(): Promise<void> {
  const outdir = join(buildDir, 'desktop');
  await bundle('desktop/desktop.ts', '', {
    outfile: undefined,
    outdir,
    splitting: true,
    chunkNames: 'parts/[name]-[hash]',
  });
}

async function bundle(entry: string, name: string, options?: BuildOptions): Promise<void> {
  await build({
    entryPoints: [join(projectDir, entry)],
    outfile: join(buildDir, name),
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
