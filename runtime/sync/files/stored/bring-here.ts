import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import type { FilesCopied } from '../../../../common/records/device.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { freeDiskBytes } from '../../../storage/free-disk-bytes.ts';
import { type FetchStoredFileNeeds, fetchStoredFile } from '../../fetch-stored-file.ts';
import { spareBytes } from './gather-files.ts';

/** The runtime itself needs that much. */
const leastRoom = 500 * mebibyte;
const answerMs = secondMs;
/** A person waits for their backup. */
const backupWaitMs = 30 * minuteMs;

interface Bringing extends FilesCopied {
  done: Promise<unknown>;
}

const running = new WeakMap<Services['devices'], Map<string, Bringing>>();

/**
 * Brings all stored files here that only these PCs have, for they are about to be removed. Answers after a moment with what is still
 * to come, and goes on: who calls again hears more.
 */
export async function copyFromPcs(services: FetchStoredFileNeeds, pcIds: readonly string[]): Promise<FilesCopied> {
  const byPcs = running.get(services.devices) ?? new Map<string, Bringing>();
  running.set(services.devices, byPcs);
  const key = pcIds.join();
  const copying = byPcs.get(key) ?? bring(services, services.sync.elsewhere.aloneOn(...pcIds));
  byPcs.set(key, copying);
  if (await waitAtMost(answerMs, copying.done)) byPcs.delete(key);
  const { left, isOver, noRoom } = copying;
  return dropUndefined<FilesCopied>({ left, isOver, noRoom });
}

/** Before a backup: brings all stored files here that the person's other PCs have. Gives how many it still lacks, and of which. */
export async function bringMissing(services: FetchStoredFileNeeds): Promise<{ files: number; pcs: string[] }> {
  const { sync, pcs, devices } = services;
  const there = pcs.own(({ id }) => devices.isOnline(id));
  const asked = there.map(({ id }) => sync.gatherer.ask(id));
  await waitAtMost(minuteMs, Promise.allSettled([sync.elsewhere.lookThrough(), ...asked]));
  const ids = sync.elsewhere.on(there.map(({ id }) => id));
  // The backup may be written to the same disk, and needs room for all of it once more.
  if (ids.length > 0) await waitAtMost(backupWaitMs, bring(services, ids, spareBytes).done);
  return sync.elsewhere.missing();
}

function bring(services: FetchStoredFileNeeds, ids: readonly string[], room = leastRoom): Bringing {
  const { files, log, paths } = services;
  const bringing: Bringing = { left: ids.length, isOver: false, done: Promise.resolve() };
  const bringAll = async () => {
    for (const id of ids) {
      const free = attempt(() => freeDiskBytes(paths.blobs)) ?? Number.POSITIVE_INFINITY;
      if (free - (files.get(id)?.size ?? 0) < room) bringing.noRoom = true;
      else if (await fetchStoredFile(services, id).catch(() => false)) bringing.left--;
    }
  };
  bringing.done = guardedAsync(log, 'files of other PCs not brought here', bringAll).then(() => {
    bringing.isOver = true;
  });
  return bringing;
}
