import { mkdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import type { Download } from 'playwright-core';
import { guardedAsync, type Log } from '../../../machine/log/log.ts';
import { pathWithin } from '../../security/real-path.ts';

const longestName = 200;

interface DownloadPlace {
  workspace: string;
  agentId: string;
  now: number;
  log: Log;
}

/** Its path in the workspace; nothing when it could not be saved. */
export function saveDownload(
  download: Pick<Download, 'suggestedFilename' | 'saveAs'>,
  { workspace, agentId, now, log }: DownloadPlace,
): Promise<string | undefined> {
  return guardedAsync(
    log,
    'browser download failed',
    async () => {
      const folder = join('downloads', agentId);
      mkdirSync(join(workspace, folder), { recursive: true });
      // The agent may have put a link there.
      if (!pathWithin(workspace, join(workspace, folder))) {
        throw new Error('The folder for downloads leads out of the workspace.');
      }
      const path = join(folder, `${now.toString(36)}-${safeName(download.suggestedFilename())}`);
      await download.saveAs(join(workspace, path));
      return path;
    },
    { agentId },
  );
}

/**
 * File systems count a name in bytes, and its ending says what opens it; marks that turn the direction of writing would
 * show another ending.
 */
function safeName(suggested: string): string {
  const name = (suggested || 'download').replace(
    /[\\/:*?"<>|\u0000-\u001f\u200e\u200f\u202a-\u202e\u2066-\u2069]/g,
    '_',
  );
  const ending = extname(name).slice(0, 20);
  let stem = name.slice(0, name.length - extname(name).length);
  while (Buffer.byteLength(stem + ending) > longestName) stem = [...stem].slice(0, -1).join('');
  return stem + ending;
}
