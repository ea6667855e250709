import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

/** An empty folder that is removed when the running test ends. */
export function tempFolder(parent = tmpdir()): string {
  const folder = mkdtempSync(join(parent, 'tamsel-test-'));
  // A browser that has just ended may write for another moment.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 12 }));
  return folder;
}

/** For files that a message names: the page takes no path of the disk in memory for a link. */
export function linkableFolder(): string {
  return tempFolder('/tmp');
}
