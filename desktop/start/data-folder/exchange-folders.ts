import { copyFileSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { randomSymbols } from '../../../common/ids.ts';
import { asObject } from '../../../common/json.ts';
import type { OldProfileNote } from '../../../common/records/old-profile-note.ts';
import { writeOldProfileNote } from '../../../machine/companies/old-profile-note.ts';
import { freePath } from '../../../machine/files/numbered-paths.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';

const freshStart = '.tamsel-fresh-';

/** The new folder did not follow: the old one stands in the `aside` folder alone. */
export class Stranded extends Error {}

/** A free name beside the data folder. */
export function asideFolder(dataDir: string, now: number): string {
  const [day, time] = new Date(now).toISOString().split('T');
  const name = `${basename(dataDir)} – set aside ${day} ${time?.slice(0, 5).replace(':', '.')}`;
  return freePath(dirname(dataDir), name, { isFolder: true });
}

/** Moves the data folder aside and another one into its place. When it fails, and is not stranded, nothing moved. */
export function exchangeFolders(dataDir: string, aside: string, next: string): void {
  marked(dataDir, { aside }, () => exchange(dataDir, aside, next));
}

/** Leaves a folder that holds only the note, and the keys by which the secrets in the old data open. */
export function startFreshFolder(dataDir: string, aside: string, note: OldProfileNote): void {
  const fresh = join(dirname(dataDir), freshStart + randomSymbols());
  marked(dataDir, { aside, fresh }, () => {
    try {
      mkdirSync(fresh, { mode: 0o700 });
      writeOldProfileNote(fresh, note);
      for (const name of ['runtime.key', 'runtime.key.sealed']) {
        if (existsSync(join(dataDir, name))) copyFileSync(join(dataDir, name), join(fresh, name));
      }
      exchange(dataDir, aside, fresh);
    } finally {
      attempt(() => rmSync(fresh, { recursive: true, force: true }));
    }
  });
}

/** A start that was killed between two moves left no data folder, and the next one would begin a new company. */
export function undoCutOffExchange(dataDir: string): void {
  const mark = markOf(dataDir);
  const { aside, fresh } = asObject(readJsonFile(mark));
  if (typeof aside === 'string' && !existsSync(dataDir) && existsSync(aside)) renameSync(aside, dataDir);
  if (typeof fresh === 'string' && basename(fresh).startsWith(freshStart))
    rmSync(fresh, { recursive: true, force: true });
  rmSync(mark, { force: true });
}

function exchange(dataDir: string, aside: string, next: string): void {
  renameSync(dataDir, aside);
  try {
    renameSync(next, dataDir);
  } catch (cause) {
    if (attempt(() => renameSync(aside, dataDir) ?? true)) throw cause;
    throw new Stranded(aside, { cause });
  }
}

/** Says beside the folder what is on its way, while it is. */
function marked(dataDir: string, move: { aside: string; fresh?: string }, work: () => void): void {
  writeFileAtomic(markOf(dataDir), JSON.stringify(move));
  try {
    work();
  } finally {
    attempt(() => rmSync(markOf(dataDir)));
  }
}

function markOf(dataDir: string): string {
  return join(dirname(dataDir), `.${basename(dataDir)}.moving`);
}
