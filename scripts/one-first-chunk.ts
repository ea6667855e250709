import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import type { Plugin } from 'esbuild';
import { projectDir } from './folders.ts';

/** What the lazy parts are made with, once a first build has shown what is in which chunk. */
export interface KnownChunks {
  /** The files of the first screen, from the project's folder. */
  first: ReadonlySet<string>;
  /** Small files that the lazy parts share, as whole paths. */
  shared: readonly string[];
}

/**
 * esbuild makes a chunk for every set of lazy parts that share a file, which cuts the first screen into a hundred
 * scraps that import each other. When every lazy part imports the entry, all its files have the same set and stay
 * together. So do `shared` files, in a chunk of their own.
 *
 * Of a file in `common` that both need, the lazy parts have a copy there: or the first screen would hold the functions
 * that only they use.
 */
export function oneFirstChunk(entry: string, known: () => KnownChunks): Plugin {
  const home = resolve(entry, '..');
  return {
    name: 'one-first-chunk',
    setup(build) {
      build.onResolve({ filter: /^\.\.?\/.*\.tsx?$/ }, ({ kind, path, resolveDir, importer, namespace }) => {
        const file = resolve(resolveDir, path);
        if (kind === 'dynamic-import') return { namespace: 'lazy', path: relative(home, file) };
        const { first } = known();
        const isLate = namespace === 'copy' || (namespace === 'file' && !first.has(relative(projectDir, importer)));
        const name = relative(projectDir, file);
        return isLate && first.has(name) && mayBeTwice(name) ? { namespace: 'copy', path: name } : undefined;
      });
      build.onLoad({ filter: /./, namespace: 'lazy' }, ({ path }) => ({
        contents: `import ${JSON.stringify(entry)}; export * from ${JSON.stringify(resolve(home, path))}; import 'shared';`,
        resolveDir: home,
      }));
      build.onLoad({ filter: /./, namespace: 'copy' }, async ({ path }) => ({
        contents: await readFile(join(projectDir, path), 'utf8'),
        loader: 'ts',
        resolveDir: dirname(join(projectDir, path)),
      }));
      build.onResolve({ filter: /^shared$/ }, ({ path }) => ({ namespace: 'shared', path }));
      build.onLoad({ filter: /./, namespace: 'shared' }, () => ({
        contents: known()
          .shared.map((file) => `import ${JSON.stringify(file)};`)
          .join(''),
        resolveDir: home,
      }));
    },
  };
}

/** Classes, symbols and what a file keeps for itself are told apart by being the very same. */
function mayBeTwice(name: string): boolean {
  return (
    name.startsWith('common/') &&
    !/^(export )?(abstract class|class|let) |\bSymbol\(/m.test(readFileSync(join(projectDir, name), 'utf8'))
  );
}
