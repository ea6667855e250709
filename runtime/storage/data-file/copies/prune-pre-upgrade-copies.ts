import { rmSync } from 'node:fs';
import { copyFiles, listPreUpgradeCopies } from './copy-manifests.ts';

/** Keeps `keep` copies with the current one, and always the newest that holds the data of one whole version. */
export function prunePreUpgradeCopies(dataDir: string, keep: number, currentId: string): void {
  const copies = listPreUpgradeCopies(dataDir);
  const newestWhole = copies.find((copy) => !copy.partial);
  const others = copies.filter((copy) => copy.id !== currentId);
  for (const copy of others.slice(Math.max(0, keep - 1))) {
    if (copy === newestWhole) continue;
    for (const file of Object.values(copyFiles(dataDir, copy.id))) rmSync(file, { force: true });
  }
}
