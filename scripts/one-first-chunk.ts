import { relative, resolve } from 'node:path';
import type { Plugin } from 'esbuild';

/**
 * esbuild makes a chunk for every set of lazy parts that share a file, which cuts the first screen into a hundred
 * scraps that import each other. When every lazy part imports the entry, all its files have the same set and stay
 * together. So do `shared` files, in a chunk of their own.
 */
export function oneFirstChunk(entry: string, shared: () => string[]): Plugin {
  const home = resolve(entry, '..');
  return {
    name: 'one-first-chunk',
    setup(build) {
      build.onResolve({ filter: /^\.\.?\/.*\.tsx?$/ }, ({ kind, path, resolveDir }) =>
        kind === 'dynamic-import' ? { namespace: 'lazy', path: relative(home, resolve(resolveDir, path)) } : undefined,
      );
      build.onLoad({ filter: /./, namespace: 'lazy' }, ({ path }) => ({
        contents: `import ${JSON.stringify(entry)}; export * from ${JSON.stringify(resolve(home, path))}; import 'shared';`,
        resolveDir: home,
      }));
      build.onResolve({ filter: /^shared$/ }, ({ path }) => ({ namespace: 'shared', path }));
      build.onLoad({ filter: /./, namespace: 'shared' }, () => ({
        contents: shared()
          .map((file) => `import ${JSON.stringify(file)};`)
          .join(''),
        resolveDir: home,
      }));
    },
  };
}
