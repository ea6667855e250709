import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { lstat, mkdir, open, opendir, realpath, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ZipFile } from 'yazl';
import { systemErrorCode } from '../../../common/errors.ts';
import { dateStamp } from '../../../common/time/date-stamp.ts';
import { realPathWithin } from '../../../machine/files/real-path.ts';

const caches = ['Cache', 'Code Cache', 'GPUCache', 'DawnGraphiteCache', 'DawnWebGPUCache'];
const leftOut = new Set([
  ...caches,
  'GrShaderCache',
  'ShaderCache',
  'Crashpad',
  'logs',
  'diagnostics',
  'lockfile',
  'SingletonLock',
  'SingletonCookie',
  'SingletonSocket',
  'runtime.json',
  'ostrel.db-shm',
  // Where this PC's window stands.
  'window-state.json',
  // Whoever opens the file loses the lock on it.
  'runtime.lock',
]);
const partitionCache = new RegExp(`^Partitions/[^/]+/(?:${caches.join('|')})$`);

/**
 * The data folder as it lies on the disk, keys included, in one private file. A disk that fails may give some files only in
 * part, or not at all: `unread` says how many.
 */
export async function exportDataZip(
  dataDir: string,
  downloads: string,
  now: number,
  signal: AbortSignal,
): Promise<{ path: string; bytes: number; unread: number }> {
  const source = await realpath(dataDir);
  const path = join(await folderOutside(source, downloads), zipName(now));
  const part = `${path}.part`;
  const yazl = await import('yazl');
  const zip = new yazl.ZipFile();
  const output = createWriteStream(part, { flags: 'wx', mode: 0o600, flush: true });
  zip.on('error', (error) => output.destroy(error));
  let unread = 0;
  try {
    const written = pipeline(zip.outputStream, output, { signal });
    const check = () => {
      signal.throwIfAborted();
      if (output.destroyed) throw new Error('Could not write ZIP');
    };
    const missed = (error: unknown) => {
      // What has vanished since it was listed is no loss.
      if (systemErrorCode(error) !== 'ENOENT') unread++;
    };
    const added = addFolder(zip, source, '', { check, missed });
    await Promise.all([written, added.then(() => zip.end())]);
    await rename(part, path);
    return { path, bytes: output.bytesWritten, unread };
  } catch (error) {
    output.destroy();
    await rm(part, { force: true }).catch(() => {});
    throw error;
  }
}

function zipName(now: number): string {
  return `Tamsel-data-${dateStamp(now, { seconds: true })}-${randomUUID()}.zip`;
}

/** The real path of Downloads, made when it is missing. A file in the folder that it holds would never end. */
async function folderOutside(source: string, downloads: string): Promise<string> {
  const isThere = await lstat(downloads).catch(() => undefined);
  const folder = isThere ? await realpath(downloads) : join(await realpath(dirname(downloads)), basename(downloads));
  if (realPathWithin(source, folder)) throw new Error('Downloads is inside the data folder');
  if (!isThere) await mkdir(folder, { mode: 0o700 });
  return folder;
}

interface Adding {
  check(): void;
  /** Something could not be read, or not to its end. */
  missed(error: unknown): void;
}

async function addFolder(zip: ZipFile, source: string, folder: string, adding: Adding): Promise<void> {
  for await (const entry of await opendir(join(source, folder))) {
    adding.check();
    const name = folder ? `${folder}/${entry.name}` : entry.name;
    if (leftOut.has(name) || partitionCache.test(name)) continue;
    const path = join(source, name);
    if (entry.isDirectory()) {
      zip.addEmptyDirectory(zipPath(name));
      await addFolder(zip, source, name, adding).catch((error) => {
        adding.check();
        adding.missed(error);
      });
    } else if (entry.isFile()) {
      const status = await lstat(path).catch(adding.missed);
      if (!status) continue;
      const { mtime, mode } = status;
      // Its size is not given: a browser's file may still grow.
      zip.addReadStreamLazy(zipPath(name), { mtime, mode }, (done) =>
        done(undefined, Readable.from(contentOf(path, adding), { objectMode: false })),
      );
    }
  }
}

/** No file of a ZIP may have a backslash in its name. */
function zipPath(name: string): string {
  return name.replaceAll('\\', '_');
}

/** As much of a file as can be read. It never fails, for the ZIP writer would not hear of it. */
async function* contentOf(path: string, { missed }: Adding): AsyncGenerator<Uint8Array> {
  try {
    yield* (await open(path)).createReadStream();
  } catch (error) {
    missed(error);
  }
}
