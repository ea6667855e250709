import { copyFile, mkdir, readFile, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { build } from 'esbuild';
import { distDir, projectDir } from './folders.ts';
import { iconSheet } from './icon-sheet.ts';

const sourceDir = join(projectDir, 'app', 'ui');
const pageDir = join(distDir, 'ui');

/** Writes `dist/ui`. Script and style sheet are named by their content, so browsers may keep them for good. */
export async function buildPage(): Promise<void> {
  await mkdir(pageDir, { recursive: true });
  await Promise.all([bundle().then(writeEntryPage), copyFile(join(sourceDir, 'icon.svg'), join(pageDir, 'icon.svg'))]);
}

/** Gives the names of the files that the entry page loads. */
async function bundle(): Promise<string[]> {
  const { metafile } = await build({
    entryPoints: [join(sourceDir, 'main.tsx')],
    outdir: pageDir,
    entryNames: '[name]-[hash]',
    chunkNames: 'chunks/[name]-[hash]',
    plugins: [iconSheet],
    bundle: true,
    splitting: true,
    format: 'esm',
    target: ['chrome120', 'safari17', 'firefox120'],
    minify: true,
    sourcemap: true,
    metafile: true,
    logLevel: 'warning',
  });
  const names = Object.keys(metafile.outputs).map((path) => basename(path));
  return names.filter((name) => /^main-\w+\.(js|css)$/.test(name));
}

async function writeEntryPage(names: string[]): Promise<void> {
  const template = await readFile(join(sourceDir, 'index.html'), 'utf8');
  const page = names.reduce((html, name) => html.replace(`"/main${extname(name)}"`, `"/${name}"`), template);
  await writeFile(join(pageDir, 'index.html'), page);
}
