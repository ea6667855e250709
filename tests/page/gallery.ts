import { join } from 'node:path';
import { build } from 'esbuild';
import type { BrowserContextOptions, Page } from 'playwright-core';
import { projectDir } from '../../scripts/folders.ts';
import { iconSheet } from '../../scripts/icon-sheet.ts';
import { newProfile } from './browser.ts';

const gallery = build({
  entryPoints: [join(projectDir, 'app/ui/controls/gallery.test-support.tsx')],
  outdir: 'gallery',
  plugins: [iconSheet],
  bundle: true,
  write: false,
});

/** The page of all controls. It needs no runtime. */
export async function openGallery(screen?: BrowserContextOptions): Promise<Page> {
  const [script, sheet] = (await gallery).outputFiles;
  const page = await (await newProfile(screen)).newPage();
  await page.setContent(
    `<!doctype html><html lang="en" data-shade="${screen?.colorScheme ?? 'light'}"><meta name="viewport" content="width=device-width"><title>Controls</title><div id="app"></div>`,
  );
  await page.addStyleTag({ content: sheet!.text });
  await page.addScriptTag({ content: script!.text });
  return page;
}
