import { randomUUID } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { writeFile } from '../../../machine/files/open-file.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { scratchNames } from '../../storage/scratch-names.ts';
import { isPartFile, removeStale } from '../clean-up/remove-stale.ts';
import type { ImageCopy } from './convert-image.ts';
import type { ImageFile } from './image-info.ts';

const copyTypes = ['image/jpeg', 'image/png'];
const maxCopies = 200;
const maxBytes = 256 * mebibyte;
const maxPartAgeMs = 10 * minuteMs;

/** The converted copy of a stored picture, if one was kept. */
export function visionCopyOf(services: Services, fileId: string): ImageFile | undefined {
  return copyTypes.map((mime) => copyFile(services, fileId, mime)).find(({ path }) => existsSync(path));
}

export function forgetVisionCopies(services: Services, fileId: string): void {
  for (const mime of copyTypes) attempt(() => rmSync(copyFile(services, fileId, mime).path));
}

export async function keepVisionCopy(
  services: Services,
  fileId: string,
  { data, mime }: Pick<ImageCopy, 'data' | 'mime'>,
): Promise<ImageFile> {
  const copy = copyFile(services, fileId, mime);
  const part = `${copy.path}.${randomUUID()}.part`;
  await mkdir(visionFolder(services), { recursive: true, mode: 0o700 });
  try {
    await writeFile(part, data, { mode: 0o600 });
    await rename(part, copy.path);
  } catch (error) {
    await rm(part, { force: true });
    if (!existsSync(copy.path)) throw error;
  }
  await guardedAsync(services.log, 'pruning the vision cache failed', () => pruneVisionCache(services));
  return copy;
}

async function pruneVisionCache(services: Services): Promise<void> {
  const folder = visionFolder(services);
  const paths = (await readdir(folder)).filter((name) => /\.(?:jpg|png)$/.test(name)).map((name) => join(folder, name));
  const copies = await Promise.all(paths.map(async (path) => ({ path, stats: await stat(path) })));
  let bytes = 0;
  for (const [place, { path, stats }] of copies.sort((a, b) => b.stats.mtimeMs - a.stats.mtimeMs).entries()) {
    bytes += stats.size;
    if (place >= maxCopies || bytes > maxBytes) await rm(path, { force: true });
  }
  await removeStale(folder, { before: services.clock.now() - maxPartAgeMs, concerns: isPartFile });
}

export function visionFolder({ paths }: Pick<Services, 'paths'>): string {
  return join(paths.temp, scratchNames.pictures);
}

function copyFile(services: Services, fileId: string, mime: string): ImageFile {
  return { path: join(visionFolder(services), `${fileId}.${mime === 'image/png' ? 'png' : 'jpg'}`), mime };
}
