import { mkdirSync, renameSync } from 'node:fs';
import { extname, join } from 'node:path';
import type { Download } from 'playwright-core';
import { attempt } from '../../../common/attempt.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import { guardedAsync, type Log } from '../../../machine/log/log.ts';
import { freeDiskBytes } from '../../storage/free-disk-bytes.ts';

const longestName = 200;
/** The company goes on writing beside it. */
const leastRoom = 200 * mebibyte;
const lookMs = 1000;

/** The driver's own, or one that is there already. */
export type Arriving = Pick<Download, 'suggestedFilename' | 'saveAs'> &
  Partial<Pick<Download, 'path' | 'cancel' | 'delete'>>;

interface DownloadPlace {
  workspace: string;
  agentId: string;
  now: number;
  log: Log;
  /** It is stopped, since the disk is almost full. */
  onFull?(): void;
}

/** Its path in the workspace; nothing when it could not be saved. */
export function saveDownload(
  download: Arriving,
  { workspace, agentId, now, log, onFull }: DownloadPlace,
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
      await settle(download, join(workspace, path), () => {
        const isRoom = freeDiskBytes(workspace) >= leastRoom;
        if (!isRoom) onFull?.();
        return isRoom;
      });
      return path;
    },
    { agentId },
  );
}

/** Moves it there, since a copy would need its room twice. One that fills the disk is stopped. */
export async function settle(download: Arriving, path: string, isRoom: () => boolean): Promise<void> {
  const look = setInterval(() => void (isRoom() || download.cancel?.().catch(() => {})), lookMs).unref();
  try {
    const arrived = await download.path?.();
    const isMoved = arrived !== undefined && attempt(() => renameSync(arrived, path) ?? true);
    if (!isMoved) await download.saveAs(path);
  } finally {
    clearInterval(look);
    await download.delete?.().catch(() => {});
  }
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
