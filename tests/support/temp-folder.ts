import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { removeFolder } from './remove-folder.ts';

/** An empty folder that is removed when the running test ends. */
export function tempFolder(parent = tmpdir()): string {
  const folder = mkdtempSync(join(parent, 'tamsel-test-'));
  onTestFinished(() => removeFolder(folder));
  return folder;
}

/** For files that a message names: the page takes no path of the disk in memory for a link. */
export function linkableFolder(): string {
  return tempFolder('/tmp');
}
