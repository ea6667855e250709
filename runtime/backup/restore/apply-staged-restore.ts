import { existsSync, readlinkSync, rmdirSync, rmSync, symlinkSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText, systemErrorCode } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import { asObject, type JsonObject } from '../../../common/json.ts';
import { dateStamp } from '../../../common/time/date-stamp.ts';
import { nextDatedName } from '../../../machine/files/order-of-making.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Log } from '../../../machine/log/log.ts';
import { deviceIdentityPlace } from '../../devices/device-identity.ts';
import { Blobs } from '../../media/store/blobs.ts';
import { clearDamageMark } from '../../storage/data-file/damage.ts';
import { type DataPaths, databaseFile } from '../../storage/data-paths.ts';
import { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { checkBackup, innerLink } from '../check-backup.ts';
import { companyBackups } from '../company-backups.ts';
import type { ListedLinks } from '../contents.ts';
import { copyTree } from '../copy/copy-tree.ts';
import { innerLinkText } from '../copy/link-text.ts';
import { agentSkills, backupEntries, companyEntries, placeOfEntry } from '../places.ts';
import { copyFolder, exchange, undoExchange } from './exchange.ts';
import { fitDatabase } from './fit-database.ts';
import { keepSecuritySettings } from './keep-orders.ts';
import { keptPrefix } from './kept-copy.ts';
import {
  type ExchangePlan,
  hasStagedRestore,
  readMarker,
  removeMarker,
  setMarkerAside,
  writeMarker,
} from './restore-marker.ts';
import { fitToOtherPcs } from './whole-company.ts';

/** These go even when the backup has none, or the restored company would begin with another one's. */
const alwaysGone = ['ostrel.db-wal', 'ostrel.db-shm', 'settings.json', 'theme.css', 'agents', 'memory'];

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

/** Whether this PC opens the sealed key of a device. */
type OpensKey = (record: JsonObject) => Promise<boolean>;

interface Preparing {
  now: number;
  log: Log;
  opensKey: OpensKey;
  whole?: boolean;
  /** It becomes a company of its own. */
  copy?: boolean;
}

/** Makes the company of the backup, whole and with this PC's identity, beside the one in place. */
async function prepareCopy(
  paths: DataPaths,
  backup: string,
  { now, log, opensKey, whole = false, copy: isCopy = false }: Preparing,
): Promise<ExchangePlan> {
  const { createdAt, links } = await checkBackup(paths, backup);
  const copy = copyFolder(paths);
  rmSync(copy, { recursive: true, force: true });
  await mkdir(join(copy, agentSkills), { recursive: true, mode: 0o700 });
  const entries = backupEntries(backup);
  for (const entry of entries) {
    await copyTree(join(backup, entry), join(copy, entry), {
      linkText: (path, target) => innerLink(paths, entry, path, target),
      timestamps: true,
      flush: true,
    });
  }
  relink(paths, copy, links);
  const isOwn = companyBackups(paths.data).some(({ path }) => path === backup);
  const isOfThisPc = isOwn && (await opensKey(identityIn(copy)));
  const file = databaseFile({ data: copy });
  fitDatabase(file, databaseFile(paths), { gap: { from: createdAt, to: now }, isOfThisPc, isCopy, log });
  const isWhole = existsSync(databaseFile(paths)) && fitToOtherPcs(copy, databaseFile(paths), { now, log, whole });
  keepSecuritySettings(copy);
  const missingFiles = attempt(() => countMissing(copy)) ?? 0;
  if (missingFiles > 0) log.warn('restore: the backup lacks stored files', { missingFiles });
  const skillsReplaced = existsSync(join(backup, agentSkills)) ? companyEntries(paths).filter(isAgentSkills) : [];
  return {
    before: nextDatedName(paths.data, keptPrefix, dateStamp(now, { seconds: true })),
    backupAt: createdAt,
    missingFiles: missingFiles || undefined,
    whole: isWhole || undefined,
    entries,
    gone: [...alwaysGone, ...skillsReplaced].filter((entry) => !entries.includes(entry)),
  };
}

/** Of the listed links, one that leads out of the company comes back only where it still stands: no backup plants one. */
function relink(paths: DataPaths, copy: string, links: ListedLinks): void {
  for (const [path, target] of Object.entries(links)) {
    const parts = path.split('/');
    const entry = parts.splice(0, isAgentSkills(path) ? 2 : 1).join('/');
    const { root, path: place } = placeOfEntry(paths, entry);
    const live = join(place, ...parts);
    const link = join(copy, path);
    if (parts.length === 0 || path.split('/').includes('..') || !pathWithin(copy, dirname(link))) continue;
    const stands = attempt(() => readlinkSync(live)) === target;
    const text = innerLinkText(root, live, target) ?? (stands ? target : undefined);
    if (text !== undefined) attempt(() => symlinkSync(text, link));
  }
}

/** How many of the stored files that the database knows have no bytes. */
function countMissing(copy: string): number {
  const db = new Database(databaseFile({ data: copy }));
  const blobs = new Blobs(join(copy, 'blobs'));
  try {
    return db.all('SELECT id FROM files').filter(({ id }) => isFileId(id) && !existsSync(blobs.path(id))).length;
  } finally {
    db.close();
  }
}

function identityIn(copy: string): JsonObject {
  const db = new Database(databaseFile({ data: copy }), { readonly: true });
  try {
    return asObject(new KvStore(db).get(...deviceIdentityPlace));
  } finally {
    db.close();
  }
}

function isAgentSkills(entry: string): boolean {
  return entry.startsWith(`${agentSkills}/`);
}
