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
 * Brings all stored files here that only that PC has, for it is about to be removed. Answers after a moment with what is still
 * to come, and goes on: who calls again hears more.
 */
export async function copyFromPc(services: FetchStoredFileNeeds, pcId: string): Promise<FilesCopied> {
  const byPc = running.get(services.devices) ?? new Map<string, Bringing>();
  running.set(services.devices, byPc);
  const copying = byPc.get(pcId) ?? bring(services, services.sync.elsewhere.aloneOn(pcId));
  byPc.set(pcId, copying);
  if (await waitAtMost(answerMs, copying.done)) byPc.delete(pcId);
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
  if (ids.length > 0) await waitAtMost(backupWaitMs, bring(services, ids).done);
  return sync.elsewhere.missing();
}

function bring(services: FetchStoredFileNeeds, ids: readonly string[]): Bringing {
  const { files, log, paths } = services;
  const bringing: Bringing = { left: ids.length, isOver: false, done: Promise.resolve() };
  const bringAll = async () => {
    for (const id of ids) {
      const free = attempt(() => freeDiskBytes(paths.blobs)) ?? Number.POSITIVE_INFINITY;
      if (free - (files.get(id)?.size ?? 0) < leastRoom) bringing.noRoom = true;
      else if (await fetchStoredFile(services, id).catch(() => false)) bringing.left--;
    }
  };
  bringing.done = guardedAsync(log, 'files of other PCs not brought here', bringAll).then(() => {
    bringing.isOver = true;
  });
  return bringing;
}
