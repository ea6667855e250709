import { rmdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText, systemErrorCode } from '../../../common/errors.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Log } from '../../../machine/log/log.ts';
import { clearDamageMark } from '../../storage/data-file/damage.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { copyFolder, exchange, undoExchange } from './exchange.ts';
import { type OpensKey, prepareCopy } from './prepare-copy.ts';
import {
  type ExchangePlan,
  hasStagedRestore,
  readMarker,
  removeMarker,
  setMarkerAside,
  writeMarker,
} from './restore-marker.ts';

/** The company in the data folder is neither the old one nor the new one, so it must not be opened. */
export class HalfRestored extends Error {}

/**
 * Replaces the company by the backup that waits in its folder. The copy is made whole beside it first; from then on a
 * start that was cut off is carried on by the next one. Says whether a restore was applied. A failure leaves the old
 * company, or throws `HalfRestored`.
 */
export async function applyStagedRestore(
  paths: DataPaths,
  log: Log,
  { now = Date.now(), opensKey = async () => false }: { now?: number; opensKey?: OpensKey } = {},
): Promise<boolean> {
  const dataDir = paths.data;
  if (!hasStagedRestore(dataDir)) {
    // Of a restore that was given up, when its cleaning up was cut off.
    rmSync(copyFolder(paths), { recursive: true, force: true });
    return false;
  }
  let from = '';
  let plan: ExchangePlan | undefined;
  try {
    const marker = readMarker(dataDir);
    from = marker.path;
    plan = marker.exchange ?? (await prepareCopy(paths, from, { ...marker, now, log, opensKey }));
    if (!marker.exchange) writeMarker(dataDir, { ...marker, exchange: plan });
    exchange(paths, plan);
  } catch (error) {
    log.error('staged restore not applied', { error: errorText(error) });
    if (plan) undo(paths, plan, log);
    // In this order: half a copy without the marker's plan means nothing to the next start.
    setMarkerAside(dataDir);
    if (plan) refuseWaiting(dataDir);
    writeResult(dataDir, { ok: false, at: now, from, error: reasonOf(error) });
    attempt(() => rmSync(copyFolder(paths), { recursive: true, force: true }));
    return false;
  }
  const { backupAt, missingFiles, whole } = plan;
  writeResult(dataDir, { ok: true, at: now, from, backupAt, missingFiles, whole });
  clearDamageMark(dataDir);
  attempt(() => removeMarker(dataDir));
  refuseWaiting(dataDir);
  attempt(() => rmSync(copyFolder(paths), { recursive: true, force: true }));
  log.info('staged restore applied', { from, previous: join(dataDir, plan.before) });
  return true;
}

/** As the About page shows it. */
function reasonOf(error: unknown): string {
  return systemErrorCode(error) === 'ENOSPC' ? 'There is not enough free disk space.' : errorText(error);
}

function undo(paths: DataPaths, plan: ExchangePlan, log: Log): void {
  if (!undoExchange(paths, plan, log)) {
    throw new HalfRestored('The restore could neither be finished nor undone. The next start tries again.');
  }
  attempt(() => rmdirSync(join(paths.data, plan.before)));
}

/** The next start would carry the plan out on a company that has worked on, and take its journal away. */
function refuseWaiting(dataDir: string): void {
  if (hasStagedRestore(dataDir)) {
    throw new HalfRestored('restore-from.json in the data folder cannot be removed. The next start tries again.');
  }
}

function writeResult(dataDir: string, result: object): void {
  attempt(() => writeFileAtomic(join(dataDir, 'restore-result.json'), `${JSON.stringify(result, null, 2)}\n`));
}
