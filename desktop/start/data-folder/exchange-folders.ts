import { copyFileSync, existsSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { OldProfileNote } from '../../../common/records/old-profile-note.ts';
import { writeOldProfileNote } from '../../../machine/companies/old-profile-note.ts';

/** The new folder did not follow: the old one stands in the `aside` folder alone. */
export class Stranded extends Error {}

/** A free name beside the data folder. */
export function asideFolder(dataDir: string, now: number): string {
  const [day, time] = new Date(now).toISOString().split('T');
  const wanted = join(
    dirname(dataDir),
    `${basename(dataDir)} – set aside ${day} ${time?.slice(0, 5).replace(':', '.')}`,
  );
  for (let count = 1; ; count++) {
    const folder = count === 1 ? wanted : `${wanted} (${count})`;
    if (!existsSync(folder)) return folder;
  }
}

/** Moves the data folder aside and another one into its place. When it fails, and is not stranded, nothing moved. */
export function exchangeFolders(dataDir: string, aside: string, next: string): void {
  renameSync(dataDir, aside);
  try {
    renameSync(next, dataDir);
  } catch (cause) {
    if (attempt(() => renameSync(aside, dataDir) ?? true)) throw cause;
    throw new Stranded(aside, { cause });
  }
}

/** Leaves a folder that holds only the note, and the keys by which the secrets in the old data open. */
export function startFreshFolder(dataDir: string, aside: string, note: OldProfileNote): void {
  const fresh = mkdtempSync(join(dirname(dataDir), '.tamsel-fresh-'));
  try {
    writeOldProfileNote(fresh, note);
    for (const name of ['runtime.key', 'runtime.key.sealed']) {
      if (existsSync(join(dataDir, name))) copyFileSync(join(dataDir, name), join(fresh, name));
    }
    exchangeFolders(dataDir, aside, fresh);
  } finally {
    attempt(() => rmSync(fresh, { recursive: true, force: true }));
  }
}
