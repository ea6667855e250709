import { createHash } from 'node:crypto';
import { copyFile, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { build, context, type Metafile, type Plugin } from 'esbuild';
import { checkReceiver } from '../common/feedback/receiver.ts';
import { tryParseJson } from '../common/json.ts';
import { lostAnswers } from '../common/methods/changing-methods.ts';
import { buildDir, projectDir, resourcesDir } from './folders.ts';
import { iconSheet } from './icon-sheet.ts';
import { type KnownChunks, oneFirstChunk } from './one-first-chunk.ts';
import { sharedScraps } from './shared-scraps.ts';

const sourceDir = join(projectDir, 'app', 'ui');
const entry = join(sourceDir, 'main.tsx');
const pageDir = join(buildDir, 'ui');
const plainFiles = ['icon.svg', 'icon.png', 'badge.png', 'manifest.webmanifest'];
const target = ['chrome120', 'safari17', 'firefox120'];

/** Writes the folder `ui` of the build. Scripts and style sheet are named by their content, so browsers may keep them for good. */
export async function buildPage(): Promise<void> {
  const markdownWorker = await buildSideScript('pane/contents/reading/markdown-worker.ts');
  const pcmWorklet = await buildSideScript('voice/sound/pcm-worklet.ts');
  const { outputs, script, sheet } = await bundle({
    markdownWorkerAddress: JSON.stringify(markdownWorker),
    pcmWorkletAddress: JSON.stringify(pcmWorklet),
  });
  await Promise.all([
    writeEntryPage(script, sheet, staticImports(outputs, script)),
    buildSandboxLibrary(),
    buildPairPage(),
    ...plainFiles.map((name) => copyFile(join(sourceDir, name), join(pageDir, name))),
  ]);
  await buildWorker(outputs, [script, sheet, ...staticImports(outputs, script)], [pcmWorklet]);
}

interface Bundle {
  outputs: Metafile['outputs'];
  /** The entry's. */
  script: string;
  sheet: string;
}

const lostAnswersAlone: Plugin = {
  name: 'lost-answers-alone',
  setup({ onLoad }) {
    // Their names in one text for each answer weigh the least.
    const methods = Object.keys(lostAnswers);
    const byAnswer = [...new Set(Object.values(lostAnswers))].map((answer) => [
      answer,
      methods.filter((method) => lostAnswers[method] === answer).join(' '),
    ]);
    onLoad({ filter: /[\\/]link[\\/]lost-answers\.ts$/ }, () => ({
      contents: `export const lostAnswers = {};
        for (const [answer, names] of ${JSON.stringify(byAnswer)}) for (const name of names.split(' ')) lostAnswers[name] = answer;`,
    }));
  },
};

/** Made twice: the first time shows what the first screen holds, and which small files the lazy parts share. */
async function bundle(define: Record<string, string>): Promise<Bundle> {
  let known: KnownChunks = { first: new Set(), shared: [] };
  const page = await context({
    absWorkingDir: projectDir,
    entryPoints: [entry],
    outdir: pageDir,
    entryNames: '[name]-[hash]',
    // The first screen names every lazy chunk, so a longer name weighs on it.
    chunkNames: 'chunks/[hash]',
    define,
    plugins: [iconSheet, lostAnswersAlone, oneFirstChunk(entry, () => known)],
    bundle: true,
    splitting: true,
    format: 'esm',
    // Modules are read so whatever a server says, and signs weigh less.
    charset: 'utf8',
    target,
    minify: true,
    sourcemap: true,
    // Licences lie beside the scripts, where they weigh on no first screen.
    legalComments: 'external',
    metafile: true,
    write: false,
    logLevel: 'warning',
  });
  try {
    const first = await page.rebuild();
    const { script: firstScript, sheet } = entryOf(first.metafile);
    const firstScreen = [firstScript, ...staticImports(first.metafile.outputs, firstScript)];
    known = {
      first: new Set(firstScreen.flatMap((path) => Object.keys(first.metafile.outputs[path]?.inputs ?? {}))),
      shared: sharedScraps(first.metafile, firstScreen).map((path) => join(projectDir, path)),
    };
    const last = await page.rebuild();
    // The entry's sheet holds the styles of the lazy parts too, so nothing loads theirs. Shared files would change its order.
    const files = [
      ...first.outputFiles.filter(({ path }) => path.startsWith(join(projectDir, sheet))),
      ...last.outputFiles.filter(({ path }) => /\.js(\.map|\.LEGAL\.txt)?$/.test(path)),
    ];
    await mkdir(join(pageDir, 'chunks'), { recursive: true });
    await Promise.all(files.map(({ path, contents }) => writeFile(path, contents)));
    return { outputs: last.metafile.outputs, script: entryOf(last.metafile).script, sheet };
  } finally {
    await page.dispose();
  }
}

function entryOf({ outputs }: Metafile): { script: string; sheet: string } {
  const [script, { cssBundle: sheet = '' } = {}] = Object.entries(outputs).find(
    ([, { entryPoint }]) => entryPoint === 'app/ui/main.tsx',
  ) ?? [''];
  return { script, sheet };
}

/** Builds a script that runs beside the page, and gives its address. */
async function buildSideScript(path: string): Promise<string> {
  const { metafile } = await build({
    absWorkingDir: projectDir,
    entryPoints: [join(sourceDir, path)],
    outdir: pageDir,
    entryNames: '[name]-[hash]',
    bundle: true,
    target,
    minify: true,
    metafile: true,
    logLevel: 'warning',
  });
  return addressOf(Object.keys(metafile.outputs)[0] ?? '');
}

/** The runtime puts this script into every mini-app's document. */
async function buildSandboxLibrary(): Promise<void> {
  await build({
    entryPoints: [join(sourceDir, 'sandbox', 'ot.ts')],
    outfile: join(pageDir, 'sandbox', 'ot.js'),
    bundle: true,
    target,
    minify: true,
    logLevel: 'warning',
  });
}

/** Whoever scans a company's QR code gets this small page before the app. */
async function buildPairPage(): Promise<void> {
  const folder = join(pageDir, 'pair');
  await build({
    entryPoints: [join(sourceDir, 'pair', 'pair.tsx')],
    outdir: folder,
    bundle: true,
    format: 'esm',
    target,
    minify: true,
    logLevel: 'warning',
  });
  await copyFile(join(sourceDir, 'pair', 'index.html'), join(folder, 'index.html'));
}

/** The chunks without which a script does not run. */
function staticImports(outputs: Metafile['outputs'], script: string): string[] {
  const direct = (outputs[script]?.imports ?? []).filter(({ kind }) => kind === 'import-statement');
  return [...new Set(direct.flatMap(({ path }) => [path, ...staticImports(outputs, path)]))];
}

/** The page names every script of the first screen, so that the browser fetches them side by side. */
async function writeEntryPage(script: string, sheet: string, chunks: string[]): Promise<void> {
  const address = (path: string) => `"${addressOf(path)}"`;
  const preloads = chunks.map((path) => `  <link rel="modulepreload" href=${address(path)}>\n  `);
  const page = (await readFile(join(sourceDir, 'index.html'), 'utf8'))
    .replace('"/main.js"', address(script))
    .replace('"/main.css"', address(sheet))
    .replace('</head>', `${preloads.join('')}${await feedbackReceiver()}</head>`);
  await writeFile(join(pageDir, 'index.html'), page);
}

/** Where the pages of this build send their feedback. Without a sound receiver they send none. */
async function feedbackReceiver(): Promise<string> {
  const file = await readFile(join(resourcesDir, 'feedback', 'receiver.json'), 'utf8').catch(() => '');
  const receiver = checkReceiver(tryParseJson(file));
  if (!receiver) return '';
  const { publicKey, project, apiKey } = receiver;
  return `  <meta name="ot-feedback" content="${publicKey} ${project} ${apiKey}">\n  `;
}

/** The worker keeps all of our own screens for offline use; a library that is loaded on demand, once it was used. */
async function buildWorker(outputs: Metafile['outputs'], firstScreen: string[], beside: string[]): Promise<void> {
  const own = Object.keys(outputs).filter(
    (path) => path.endsWith('.js') && outputs[path]?.entryPoint?.startsWith('lazy:'),
  );
  const later = new Set(own.flatMap((path) => [path, ...staticImports(outputs, path)]));
  const files = {
    required: firstScreen.map(addressOf),
    further: [...[...later].filter((path) => !firstScreen.includes(path)).map(addressOf), ...beside],
  };
  const page = await readFile(join(pageDir, 'index.html'));
  const tag = createHash('sha256').update(page).update(JSON.stringify(files)).digest('hex').slice(0, 12);
  await build({
    entryPoints: [join(projectDir, 'app', 'worker', 'sw.ts')],
    outfile: join(pageDir, 'sw.js'),
    define: { pageBuild: JSON.stringify({ tag, ...files }) },
    bundle: true,
    target,
    minify: true,
    logLevel: 'warning',
  });
}

function addressOf(path: string): string {
  return `/${relative(pageDir, join(projectDir, path)).replaceAll(sep, '/')}`;
}
