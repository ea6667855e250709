import { join } from 'node:path';
import { errorText } from '../../common/errors.ts';
import { isFileId } from '../../common/ids.ts';
import { regularFile } from '../../machine/files/regular-file.ts';
import { linesShowing } from '../media/clean-up/file-uses.ts';
import { maxPathBytes } from '../media/store/file-limits.ts';
import type { Services } from '../services.ts';
import { realDisk } from './files/mirror/disk.ts';
import { holdersOf } from './files/pieces/own-holders.ts';
import { pullFile } from './files/pieces/pull-file.ts';
import type { Holder } from './files/pieces/read-pieces.ts';
import { holdersAcross, storeUnknown } from './members/line-files.ts';

/** By their path: who asks for a file that is on its way waits for the same one. */
const running = new Map<string, Promise<boolean>>();

/**
 * Asks the person's other PCs for the bytes of a stored file, and for a file of a line those across the company's border too.
 * Says whether they are here now.
 */
export function fetchStoredFile(services: Services, id: string): Promise<boolean> {
  if (!isFileId(id)) return Promise.resolve(false);
  const path = services.files.path(id);
  const pull = running.get(path) ?? pullStoredFile(services, id, path).finally(() => running.delete(path));
  running.set(path, pull);
  return pull;
}

/**
 * For a file without a record here: one from across the company's border, or one that this PC had cleaned away before another
 * used it again.
 */
export async function fetchUnknownFile(services: Services, id: string): Promise<void> {
  if (!services.files.get(id) && isNeeded(services, id, holdersAcross(services, id)))
    await fetchStoredFile(services, id);
}

function isNeeded({ db }: Services, id: string, across: readonly Holder[]): boolean {
  return across.length > 0 || linesShowing(db, id, 1).length > 0;
}

async function pullStoredFile(services: Services, id: string, path: string): Promise<boolean> {
  if (await regularFile(path)) return true;
  const across = holdersAcross(services, id);
  const holders = [...holdersOf(services, { op: 'blob', id }), ...across];
  if (holders.length === 0) return false;
  try {
    const part = join(services.paths.blobs, 'tmp', `${id}.part`);
    await pullFile(part, { sha: id, size: services.files.get(id)?.size, maxBytes: maxPathBytes }, holders);
    if (!services.files.get(id) && isNeeded(services, id, across)) await storeUnknown(services, id, part);
    else realDisk.place(part, path, { mtime: services.clock.now(), mode: 0o600 });
    services.media.arrived(id);
    return true;
  } catch (error) {
    services.log.info('stored file not pulled', { id, peers: holders.length, error: errorText(error) });
    return false;
  }
}
