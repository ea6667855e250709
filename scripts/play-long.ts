import { basename, join } from 'node:path';
import { build } from 'esbuild';
import { startVitest } from 'vitest/node';
import { projectDir } from './folders.ts';

// One file of random plays as a bundle, which starts ten times faster: `MOVING_CALLS=500 npm run play-long -- FILE.test.ts`.
const [file = ''] = process.argv.slice(2);
const outfile = join(projectDir, 'node_modules/.played', basename(file).replace(/\.ts$/, '.mjs'));
const bundle = { platform: 'node', format: 'esm', target: 'node22', packages: 'external', bundle: true } as const;
// Stacks name the source files, as the check of silent writes needs it. Vitest's own stacks would name the bundle.
const banner = { js: 'Error.prepareStackTrace = undefined;' };
await build({ ...bundle, entryPoints: [file], outfile, banner, sourcemap: true, logLevel: 'error' });
await startVitest('test', [outfile], {
  config: false,
  root: projectDir,
  watch: false,
  include: ['node_modules/.played/*.test.mjs'],
  exclude: [],
  maxWorkers: 1,
  testTimeout: 60_000,
  reporters: ['minimal'],
  globalSetup: ['tests/support/memory-disk.ts'],
  execArgv: ['--enable-source-maps'],
  server: { deps: { external: [/\.played\//] } },
});
