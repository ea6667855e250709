import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { compareVersions } from '../../../common/compare-versions.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { UpdateError } from '../updater.ts';
import { fetchRelease } from './fetch-release.ts';
import type { ReleasedFile } from './release-feed.ts';

/** While it lasts, nothing looks for a newer version. */
const longestMs = 6 * hourMs;
/** A silent server ends a download long before. */
const deadPartMs = 15 * minuteMs;

/** A whole file, whose checksum was right when it came. */
export interface Download {
  path: string;
  sha512: string;
  version: string;
}

interface Wanted {
  address: string;
  file: ReleasedFile;
  version: string;
  folder: string;
  progress(percent: number): void;
}

/** What an earlier run or another company has fetched already is taken as it is. */
export async function downloadFile({ address, file, version, folder, progress }: Wanted): Promise<Download> {
  const place = join(folder, version);
  const download = { path: join(place, file.url), sha512: file.sha512, version };
  if ((await checksumOf(download.path)) === file.sha512) return download;
  await removeDownloads(folder, (each) => compareVersions(each, version) < 0);
  await mkdir(place, { recursive: true });
  await removeDeadParts(place);
  const part = join(place, `${randomUUID()}.part`);
  try {
    await fetchInto(part, address, file, progress);
    await rename(part, download.path);
    return download;
  } finally {
    await rm(part, { force: true });
  }
}

export async function forgetDownload({ path }: Download): Promise<void> {
  await rm(path, { force: true });
}

/** What a download left that its process did not outlive. A live one, maybe of another company, grows all the time. */
async function removeDeadParts(place: string): Promise<void> {
  for (const name of (await readdir(place)).filter((one) => one.endsWith('.part'))) {
    const changedAt = (await stat(join(place, name)).catch(() => undefined))?.mtimeMs ?? Number.POSITIVE_INFINITY;
    if (Date.now() - changedAt > deadPartMs) await rm(join(place, name), { force: true });
  }
}

/** Fails, and leaves whatever came, unless the file is exactly what the feed says. */
export async function fetchInto(
  target: string,
  address: string,
  { sha512, size }: ReleasedFile,
  progress: (percent: number) => void,
  limitMs = longestMs,
): Promise<void> {
  const response = await fetchRelease(address, AbortSignal.timeout(limitMs));
  if (!response.ok || !response.body) {
    await response.body?.cancel();
    throw new UpdateError('ERR_UPDATER_DOWNLOAD', `Download failed (${response.status}).`);
  }
  const hash = createHash('sha512');
  let done = 0;
  let shown = -1;
  async function* counted(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      done += chunk.length;
      if (done > size) throw mismatch();
      hash.update(chunk);
      const percent = Math.floor((done / size) * 100);
      if (percent !== shown) progress(percent);
      shown = percent;
      yield chunk;
    }
  }
  await pipeline(response.body, counted, createWriteStream(target));
  if (done !== size || hash.digest('base64') !== sha512) throw mismatch();
}

const mismatch = () => new UpdateError('ERR_UPDATER_SHA512', 'The download does not match the checksum of the feed.');

export async function checksumOf(path: string): Promise<string | undefined> {
  const hash = createHash('sha512');
  try {
    await pipeline(createReadStream(path), hash);
    return hash.digest('base64');
  } catch {
    return undefined;
  }
}

export async function removeDownloads(folder: string, isOld: (version: string) => boolean): Promise<void> {
  const kept = await readdir(folder).catch(() => []);
  await Promise.all(kept.filter(isOld).map((name) => rm(join(folder, name), { recursive: true, force: true })));
}
