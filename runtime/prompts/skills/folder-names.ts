import { readdirSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';

/** The real subfolders by name; a link to a folder is none. A folder that cannot be listed is empty. */
export function folderNames(folder: string): string[] {
  const entries = attempt(() => readdirSync(folder, { withFileTypes: true })) ?? [];
  return entries.flatMap((entry) => (entry.isDirectory() ? entry.name : [])).sort();
}
