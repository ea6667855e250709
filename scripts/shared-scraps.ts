import type { Metafile } from 'esbuild';

const scrapBytes = 3000;

/**
 * The files of chunks so small that asking for one costs more than reading it, and a view needs dozens. A file that
 * imports something of a larger chunk stays where it is, or that would come along.
 */
export function sharedScraps({ inputs, outputs }: Metafile, firstScreen: string[]): string[] {
  const chunks = Object.entries(outputs).filter(([path]) => path.endsWith('.js') && !firstScreen.includes(path));
  const isScrap = ({ bytes, entryPoint }: Metafile['outputs'][string]) => !entryPoint && bytes < scrapBytes;
  const filesOf = (small: boolean) =>
    new Set(chunks.filter(([, chunk]) => isScrap(chunk) === small).flatMap(([, chunk]) => Object.keys(chunk.inputs)));
  const scraps = filesOf(true);
  // A library says itself which of its files do anything when they are merely imported.
  const others = new Set([...filesOf(false), ...[...scraps].filter((file) => file.startsWith('node_modules/'))]);
  for (let before = 0; before !== others.size; ) {
    before = others.size;
    for (const file of scraps) {
      const needs = (inputs[file]?.imports ?? []).filter(({ kind }) => kind === 'import-statement');
      if (!others.has(file) && !needs.some(({ path }) => others.has(path))) continue;
      scraps.delete(file);
      others.add(file);
    }
  }
  return [...scraps];
}
