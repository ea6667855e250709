import { mkdir, readdir, readlink, realpath, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { damagedText } from '../../common/error-data.ts';
import { errorText, OstrelError, systemErrorCode, throwUnavailable } from '../../common/errors.ts';
import { asObject } from '../../common/json.ts';
import type { BackupLacks } from '../../common/records/company-backup.ts';
import { isHeldFile } from '../../machine/files/held-files.ts';
import { type Made, orderAfter } from '../../machine/files/order-of-making.ts';
import { pathParts } from '../../machine/files/path-keys.ts';
import { isMissingFile } from '../../machine/files/read-text-file.ts';
import { resolveRealPath } from '../../machine/files/real-path.ts';
import type { Log } from '../../machine/log/log.ts';
import { isDamage, markDamaged } from '../storage/data-file/damage.ts';
import { type DataPaths, databaseFile } from '../storage/data-paths.ts';
import { isWorkspaceAway } from '../storage/workspace/former-places.ts';
import { type BackupManifest, manifestName } from './backup-manifest.ts';
import { backupsIn } from './company-backups.ts';
import { type ListedLinks, writeContents } from './contents.ts';
import { copyTree } from './copy/copy-tree.ts';
import { innerLinkText } from './copy/link-text.ts';
import { copyDatabase } from './database-program.ts';
import { newBackupFolder } from './new-backup-folder.ts';
import { agentSkills, backupEntries, companyEntries, placeOfEntry } from './places.ts';
import { closedAt } from './restore/kept-copy.ts';

interface BackupSource {
  paths: DataPaths;
  now: number;
  log: Log;
  /** A folder with what a restore has replaced, to be copied in place of the company. */
  kept?: string;
  lacks?: BackupLacks;
}

interface Backup {
  path: string;
  bytes: number;
  manifest: BackupManifest;
}

/**
 * Copies the running company into a folder, which is a backup from the moment that its manifest stands in it. `Portability`
 * alone calls it: that first fetches what only other PCs have, and keeps all files until they are copied.
 */
export async function writeBackup({ paths, now, log, kept, lacks }: BackupSource, dir?: string): Promise<Backup> {
  // The agents' skills lie there, and a restore would take those that it finds away.
  if (!kept && isWorkspaceAway(paths)) {
    throwUnavailable(
      `The backup stopped: ${paths.workspace} is not there. Connect its disk, or restart Tamsel to choose another folder.`,
    );
  }
  const { folder, created } = newBackupFolder(paths, now, dir);
  const made = kept ? keptAt(kept, now) : madeAt(paths, now);
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await requireWritable(folder);
    const schemaVersion = await copyDatabase(
      paths,
      databaseFile({ data: kept ?? paths.data }),
      join(folder, 'ostrel.db'),
    );
    const links = await copyEntries(paths, folder, kept);
    const size = await writeContents(folder, links);
    const manifest: BackupManifest = {
      format: 'ostrel-backup',
      version: 3,
      ...made,
      schemaVersion,
      files: size.files,
      ...(lacks && { lacks }),
    };
    const text = `${JSON.stringify(manifest, null, 2)}\n`;
    await writeFile(join(folder, manifestName), text, { flag: 'wx', mode: 0o600, flush: true });
    const bytes = size.bytes + Buffer.byteLength(text);
    log.info('backup created', { folder, bytes });
    return { path: folder, bytes, manifest };
  } catch (error) {
    log.warn('backup failed', { folder, error: errorText(error) });
    await removeUnfinished(folder, created).catch(() => {});
    if (!kept && isDamage(error)) {
      markDamaged(paths.data);
      throw new OstrelError('internal', damagedText, { cause: error });
    }
    throw failureOf(error);
  }
}

function madeAt({ data }: DataPaths, now: number): Made {
  const earlier = backupsIn(data).map(({ manifest }) => manifest);
  return { createdAt: now, ...orderAfter(earlier, now) };
}

/** What a restore replaced ends where the company was closed for it, and not with this copy. */
function keptAt(kept: string, now: number): Made {
  return { createdAt: Math.min(now, closedAt(kept)) };
}

/** SQLite, which writes first, only says that it cannot open its file. */
async function requireWritable(folder: string): Promise<void> {
  const probe = join(folder, `${manifestName}.tmp`);
  try {
    await writeFile(probe, '', { flag: 'wx', mode: 0o600 });
    await rm(probe);
  } catch (cause) {
    if (!['EACCES', 'EPERM', 'EROFS'].includes(systemErrorCode(cause) ?? '')) throw cause;
    throw new OstrelError('forbidden', `Tamsel may not write into ${folder}. Choose another folder for the backup.`, {
      cause,
    });
  }
}

function failureOf(cause: unknown): OstrelError {
  if (cause instanceof OstrelError) return cause;
  const { path } = asObject(cause);
  const why = whyStopped[systemErrorCode(cause) ?? ''];
  // One such file would else stand in the way of every backup, and nobody knew which.
  return why && path
    ? new OstrelError('forbidden', `The backup stopped: ${why} ${path}.`, { cause })
    : new OstrelError('internal', 'The backup could not be written. Check free disk space and try again.', { cause });
}

const noAccess = 'Tamsel has no access to';
/** The formats of memory sticks refuse some names and large files. */
const notOnThisDisk = 'the disk that it goes to cannot hold';
const whyStopped: Record<string, string> = {
  EACCES: noAccess,
  EPERM: noAccess,
  EINVAL: notOnThisDisk,
  ENAMETOOLONG: notOnThisDisk,
  EFBIG: notOnThisDisk,
};

/** Everything but the database. Gives the links that are to be listed only. */
async function copyEntries(paths: DataPaths, folder: string, kept?: string): Promise<ListedLinks> {
  const links: [string, string][] = [];
  const [ownFolder, unfinishedFiles] = [
    resolveRealPath(folder),
    join(resolveRealPath(kept ? join(kept, 'blobs') : paths.blobs), 'tmp'),
  ];
  const leaveOut = (path: string, links: number) =>
    path === ownFolder || path === unfinishedFiles || (links > 1 && isHeldFile(path));
  await mkdir(join(folder, agentSkills), { mode: 0o700 });
  const entries = kept ? backupEntries(kept).filter((name) => name !== 'ostrel.db') : companyEntries(paths);
  for (const entry of entries) {
    const place = placeOfEntry(paths, entry);
    const from = await whereItLies(kept ? join(kept, entry) : place.path);
    if (!from || leaveOut(from, 1)) continue;
    const unlinkable = (path: string, target: string) =>
      void links.push([[entry, ...pathParts(path)].join('/'), target]);
    const linkText = (path: string, target: string) => {
      const text = innerLinkText(place.root, join(place.path, path), target);
      if (text === undefined) unlinkable(path, target);
      return text;
    };
    const timestamps = place.root === paths.data;
    await copyTree(from, join(folder, entry), { leaveOut, linkText, unlinkable, timestamps });
  }
  return Object.fromEntries(links);
}

/**
 * The person may keep a folder such as `blobs` on another disk: the backup has what the link leads to. Without that disk there
 * is none, for it would lack the folder and not say so.
 */
async function whereItLies(path: string): Promise<string | undefined> {
  try {
    return await realpath(path);
  } catch (cause) {
    if (!isMissingFile(cause)) throw cause;
    const target = await readlink(path).catch(() => undefined);
    if (target === undefined) return undefined;
    const text = `The backup stopped: ${path} leads to ${target}, which is not there. Connect the disk that has it, or remove the link.`;
    throw new OstrelError('unavailable', text, { cause });
  }
}

/** A folder that the person had made stays. */
async function removeUnfinished(folder: string, created: boolean): Promise<void> {
  const leftovers = created ? [folder] : (await readdir(folder)).map((name) => join(folder, name));
  await Promise.allSettled(leftovers.map((path) => rm(path, { recursive: true, force: true })));
}
