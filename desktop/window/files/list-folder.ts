import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { throwBadRequest } from '../../../common/errors.ts';

const maxDepth = 20;
export const maxPicked = 200;

export const tooMany = () => throwBadRequest(`Choose at most ${maxPicked} files at a time.`);

/** Every plain file in a folder and below it, by name. Links lead nowhere. */
export async function listFolder(folder: string): Promise<string[]> {
  const found: string[] = [];
  await walk(folder, 0, found);
  return found.length > 0 ? found : throwBadRequest('This folder has no files to attach.');
}

async function walk(folder: string, depth: number, found: string[]): Promise<void> {
  if (depth > maxDepth) throwBadRequest('Choose a folder that is less deeply nested.');
  const entries = await readdir(folder, { withFileTypes: true });
  for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await walk(path, depth + 1, found);
    else if (entry.isFile()) found.push(path);
    if (found.length > maxPicked) tooMany();
  }
}
