import { join } from 'node:path';
import { build, type Plugin } from 'esbuild';
import { tempFolder } from './temp-folder.ts';

/** The bundle lies where no package is found. */
const fromHere: Plugin = {
  name: 'packages from here',
  setup: ({ onResolve }) =>
    onResolve({ filter: /^better-sqlite3$/ }, ({ path }) => ({ path: import.meta.resolve(path), external: true })),
};

/** A thread's source as the built runtime would start it. Gives the file. */
export async function bundledWorker(entry: string): Promise<string> {
  const outfile = join(tempFolder(), 'worker.mjs');
  await build({ entryPoints: [entry], outfile, bundle: true, platform: 'node', format: 'esm', plugins: [fromHere] });
  return outfile;
}
