import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText, OstrelError } from '../../common/errors.ts';
import { isFileId } from '../../common/ids.ts';
import { byteSizeText } from '../../common/sizes.ts';
import { regularFile } from '../../machine/files/regular-file.ts';
import { linesShowing } from '../media/clean-up/file-uses.ts';
import { maxPathBytes, type OpenedBy } from '../media/store/file-limits.ts';
import type { Services } from '../services.ts';
import { realDisk } from './files/mirror/disk.ts';
import { holdersOf } from './files/pieces/own-holders.ts';
import { pullFile, tooLongIn } from './files/pieces/pull-file.ts';
import { StandBack } from './files/stored/stand-back.ts';
import { holdersAcross, pcsAcross, storeUnknown } from './members/files-across.ts';

export type FetchStoredFileNeeds = Pick<
  Services,
  'clock' | 'log' | 'paths' | 'db' | 'pcs' | 'files' | 'media' | 'chats' | 'devices' | 'sync'
>;

/** Nobody waits for a file that is fetched so that it lies here too. */
type AskedBy = OpenedBy | 'nobody';

interface Pull {
  by?: AskedBy;
  done: Promise<boolean>;
  standBack?: StandBack;
}

/** By their path: who asks for a file that is on its way waits for the same one. */
const running = new Map<string, Pull>();

/**
 * Asks the person's other PCs for the bytes of a stored file, and for a file of a line those across the company's border too.
 * Says whether they are here now, and fails with what the person is told when the file waits there until somebody opens it.
 */
export function fetchStoredFile(services: FetchStoredFileNeeds, id: string, by?: AskedBy): Promise<boolean> {
  if (!isFileId(id)) return Promise.resolve(false);
  const path = services.files.path(id);
  const before = running.get(path);
  const isSame = before?.by === by || before?.by === 'person' || (!by && before?.by !== 'nobody') || by === 'nobody';
  if (before && isSame) return before.done;
  before?.standBack?.end();
  const standBack = by === 'nobody' ? new StandBack(() => othersThan(path)) : undefined;
  const begin = () => pullStoredFile(services, id, path, by, standBack);
  const pull: Pull = { by, standBack, done: before ? before.done.then(begin, begin) : begin() };
  pull.done = pull.done.finally(() => running.get(path) === pull && running.delete(path));
  running.set(path, pull);
  return pull.done;
}

function othersThan(path: string): Promise<unknown> | undefined {
  const others = [...running].flatMap(([other, { by, done }]) => (other === path || by === 'nobody' ? [] : done));
  return others.length > 0 ? Promise.allSettled(others) : undefined;
}

/**
 * For a file without a record here: one from across the company's border, or one that this PC had cleaned away before another
 * used it again.
 */
export async function fetchUnknownFile(services: Services, id: string, by?: OpenedBy): Promise<void> {
  if ((by || !services.files.get(id)) && isNeeded(services, id)) await fetchStoredFile(services, id, by);
}

function isNeeded(services: Pick<Services, 'db' | 'pcs' | 'chats' | 'devices'>, id: string): boolean {
  return pcsAcross(services, id).length > 0 || linesShowing(services.db, id, 1).length > 0;
}

async function pullStoredFile(
  services: FetchStoredFileNeeds,
  id: string,
  path: string,
  by?: AskedBy,
  standBack?: StandBack,
): Promise<boolean> {
  if (await regularFile(path)) return true;
  const isWanted = isNeeded(services, id);
  const own = holdersOf(services, { op: 'blob', id }, { most: maxPathBytes });
  const holders = standBack
    ? own.map((holder) => standBack.slowed(holder))
    : [...own, ...holdersAcross(services, id, by === 'nobody' ? undefined : by)];
  if (holders.length === 0) return false;
  try {
    const part = join(services.paths.blobs, 'tmp', `${id}.part`);
    await pullFile(part, { sha: id, size: services.files.get(id)?.size }, holders);
    if (!services.files.get(id) && !isNeeded(services, id)) {
      // It was deleted meanwhile.
      await rm(part, { force: true });
      return false;
    }
    if (!services.files.get(id) && isWanted) await storeUnknown(services, id, part);
    else realDisk.place(part, path, { mtime: services.clock.now(), mode: 0o600 });
    services.sync.elsewhere.forget(id);
    services.media.arrived(id);
    return true;
  } catch (error) {
    services.log.info('stored file not pulled', { id, peers: holders.length, error: errorText(error) });
    const { size } = tooLongIn(error) ?? {};
    if (size === undefined) return false;
    const why = by ? 'there is no room for it on this PC' : 'it comes once you open it in its chat';
    throw new OstrelError('conflict', `This file is ${byteSizeText(size)} long: ${why}.`);
  }
}
