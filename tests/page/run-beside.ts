import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { projectDir } from '../../scripts/folders.ts';

/** Runs a file of `app/ui` in an open page, beside the app's own script: for code that no screen calls yet. */
export async function runBeside(page: Page, entry: string): Promise<void> {
  const { outputFiles } = await build({
    entryPoints: [join(projectDir, 'app/ui', entry)],
    define: { pcmWorkletAddress: '""', markdownWorkerAddress: '""' },
    bundle: true,
    write: false,
  });
  await page.evaluate(outputFiles[0]!.text);
}
