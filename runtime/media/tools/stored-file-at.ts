import { basename } from 'node:path';
import { realPathWithin } from '../../../machine/files/real-path.ts';
import type { Services } from '../../services.ts';
import { blobIdOfPath } from '../blocks/deliverable-paths.ts';
import { thumbsFolder } from '../library/thumbnails.ts';
import { visionFolder } from '../vision/vision-cache.ts';

/**
 * The stored file that a real path leads to: whoever may read the path may not see the file for that. A file's
 * thumbnail and its copy for models are as private as the file.
 */
export function storedFileAt(services: Pick<Services, 'paths' | 'files'>, path: string): string | undefined {
  const isCopy = [thumbsFolder(services), visionFolder(services)].some((folder) => realPathWithin(folder, path));
  const id = isCopy ? basename(path).slice(0, 64).toLowerCase() : blobIdOfPath(services.paths, path);
  return id && services.files.get(id)?.id;
}
