import { join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { buildDir, projectDir } from './folders.ts';

const pageScripts: [file: string, entry: string, globalName?: string][] = [
  ['relay.js', 'desktop/platform/chromium/page/relay.ts'],
  ['frame-keys.js', 'desktop/platform/chromium/page/frame-keys.ts'],
  ['page-shell.js', 'desktop/platform/chromium/page/page-shell.ts', 'pageShell'],
  ['website.js', 'desktop/platform/chromium/page/website.ts'],
  ['desktop-api.js', 'desktop/window/page-api/install-desktop-api.ts', 'desktopApi'],
  ['analyze.js', 'desktop/media/page/analyze.ts'],
  ['bubble-page.js', 'desktop/bubble/page/bubble-page.ts'],
  ['media-preview-page.js', 'desktop/media/page/make-preview.ts'],
];

/** Writes the scripts that the desktop process puts into its pages. */
export async function buildDesktop(folder = join(buildDir, 'desktop', 'page')): Promise<void> {
  await Promise.all(
    pageScripts.map(([file, entry, globalName]) =>
      pageScript({
        entryPoints: [join(projectDir, entry)],
        outfile: join(folder, file),
        globalName,
      }),
    ),
  );
}

async function pageScript(options: BuildOptions): Promise<void> {
  await build({ bundle: true, format: 'iife', target: 'chrome120', minify: true, logLevel: 'warning', ...options });
}
