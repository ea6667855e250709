import { mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import type { DataCopy } from '../../../../common/records/repair-state.ts';
import { byteSizeText, mebibyte } from '../../../../common/sizes.ts';
import { copiesDir, copyFiles, listPreUpgradeCopies } from '../../../../machine/companies/data-copies.ts';
import { moveIntoPlace } from '../../../../machine/files/move-into-place.ts';
import { orderAfter } from '../../../../machine/files/order-of-making.ts';
import type { Database } from '../../database.ts';
import { freeDiskBytes } from '../../free-disk-bytes.ts';
import { UpgradeError } from '../upgrade-error.ts';
import { writeCopyManifest } from './copy-manifests.ts';

interface CopyOptions {
  dataDir: string;
  file: string;
  /** The app's version. */
  version: string;
  /** The schema of the data. */
  from: number;
  now?: () => number;
  freeBytes?: number;
  keep?: number;
}

/**
 * The data as it is before this upgrade. After an upgrade that broke off halfway, its copy still serves: a second one would
 * hold half-upgraded data.
 */
export function makePreUpgradeCopy(db: Database, options: CopyOptions): DataCopy {
  const { dataDir, version, from, now = Date.now, keep = 2 } = options;
  const folder = copiesDir(dataDir);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const id = `${version.replace(/[^\w.-]/g, '_').slice(0, 40) || 'unknown'}-s${from}`;
  const listed = listPreUpgradeCopies(dataDir);
  const ofHalf = ({ appVersion, schema, migratedAt }: DataCopy) =>
    appVersion === version && schema < from && migratedAt === undefined;
  const ofThisUpgrade = listed.find(ofHalf);
  if (ofThisUpgrade) return ofThisUpgrade;

  for (const name of readdirSync(folder)) if (name.endsWith('.part')) rmSync(join(folder, name), { force: true });
  requireSpace(options, options.freeBytes ?? attempt(() => freeDiskBytes(folder)));
  const target = copyFiles(dataDir, id).data;
  copyDatabase(db, target);

  const others = listed.filter((other) => other.id !== id);
  const made = { createdAt: now(), ...orderAfter(others, now()) };
  const copy: DataCopy = { id, appVersion: version, schema: from, bytes: sizeOf(target), ...made };
  const [earlier] = others;
  if (earlier && earlier.migratedAt === undefined) copy.partial = true;
  writeCopyManifest(dataDir, copy);
  prunePreUpgradeCopies(dataDir, keep, id);
  return copy;
}

function copyDatabase(db: Database, target: string): void {
  const part = `${target}.part`;
  try {
    db.run('VACUUM INTO ?', [part]);
    moveIntoPlace(part, target);
  } finally {
    rmSync(part, { force: true });
  }
}

function requireSpace({ file, from }: CopyOptions, free: number | undefined): void {
  const needed = (sizeOf(file) + sizeOf(`${file}-wal`)) * 1.1 + 64 * mebibyte;
  if (free === undefined || free >= needed) return;
  const message = `The copy before the update needs ${byteSizeText(needed)} of free disk space, and ${byteSizeText(free)} are free.`;
  throw new UpgradeError('disk_full', message, { dataSchema: from, room: { needed, free } });
}

function sizeOf(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.size ?? 0;
}

/** Keeps `keep` copies with the current one, and always the newest that holds the data of one whole version. */
function prunePreUpgradeCopies(dataDir: string, keep: number, currentId: string): void {
  const copies = listPreUpgradeCopies(dataDir);
  const newestWhole = copies.find((copy) => !copy.partial);
  const others = copies.filter((copy) => copy.id !== currentId);
  for (const copy of others.slice(Math.max(0, keep - 1))) {
    if (copy === newestWhole) continue;
    for (const file of Object.values(copyFiles(dataDir, copy.id))) rmSync(file, { force: true });
  }
}
