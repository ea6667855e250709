import { join } from 'node:path';
import { build } from 'esbuild';
import type { BrowserContextOptions, Page } from 'playwright-core';
import { projectDir } from '../../scripts/folders.ts';
import { iconSheet } from '../../scripts/icon-sheet.ts';
import { newProfile } from './browser.ts';

const built = new Map<string, ReturnType<typeof buildViews>>();

function buildViews(entry: string) {
  return build({
    entryPoints: [join(projectDir, 'app/ui', entry)],
    outdir: 'gallery',
    plugins: [iconSheet],
    bundle: true,
    write: false,
  });
}

/** The page of all controls. It needs no runtime. */
export function openGallery(screen?: BrowserContextOptions): Promise<Page> {
  return openViews('controls/gallery.test-support.tsx', screen);
}

/** A page of nothing but what a file of `app/ui` draws into "#app". */
export async function openViews(entry: string, screen?: BrowserContextOptions): Promise<Page> {
  const files = built.get(entry) ?? buildViews(entry);
  built.set(entry, files);
  const [script, sheet] = (await files).outputFiles;
  const page = await (await newProfile(screen)).newPage();
  await page.setContent(
    `<!doctype html><html lang="en" data-theme="${screen?.colorScheme ?? 'light'}"><meta name="viewport" content="width=device-width"><title>Controls</title><div id="app"></div>`,
  );
  await page.addStyleTag({ content: sheet!.text });
  await page.addScriptTag({ content: script!.text });
  return page;
}
