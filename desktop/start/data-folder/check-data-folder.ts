import { existsSync, readdirSync } from 'node:fs';
import { basename } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { systemErrorCode } from '../../../common/errors.ts';
import type { OldProfileNote } from '../../../common/records/old-profile-note.ts';
import { isHeld } from '../../../machine/companies/is-held.ts';
import { writeOldProfileNote } from '../../../machine/companies/old-profile-note.ts';
import { asideFolder, startFreshFolder } from './exchange-folders.ts';
import { findDataProblem, legacyFolder } from './find-data-problem.ts';

export interface FolderFacts {
  dataDir: string;
  /** Of the app. */
  version: string;
  /** To the log of the data folder as it then stands. */
  note(line: string): void;
  now?: number;
}

type FolderCheck =
  | { kind: 'none' | 'held' }
  | { kind: 'failed'; reason: string; code: string }
  | { kind: 'moved'; note: OldProfileNote; aside?: string };

/**
 * Sets a company aside that this version cannot open, so that the runtime starts afresh and offers to take its data
 * over. Nothing is deleted, and what another process runs stays.
 */
export function checkDataFolder({ dataDir, note: line, now = Date.now() }: FolderFacts): FolderCheck {
  const problem = attempt(() => findDataProblem(dataDir));
  if (!problem) return { kind: 'none' };
  if (isHeld(dataDir)) return { kind: 'held' };
  const { reason, schema } = problem;
  const isOldFolder = reason === 'old_folder';
  // What lies beside the data under the old name is mostly nothing.
  const aside = isOldFolder && !holdsAnything(dataDir) ? undefined : asideFolder(dataDir, now);
  const path = isOldFolder ? legacyFolder(dataDir) : (aside ?? '');
  const note = dropUndefined<OldProfileNote>({ reason, schema, path, at: now });
  try {
    if (aside) startFreshFolder(dataDir, aside, note);
    else writeOldProfileNote(dataDir, note);
  } catch (error) {
    const code = systemErrorCode(error) ?? 'unknown';
    line(`old profile could not be set aside (${reason}, ${code}); the repair screen shows`);
    return { kind: 'failed', reason, code };
  }
  const about = schema === undefined ? reason : `${reason}, schema ${schema}`;
  line(
    aside
      ? `old profile set aside (${about}): ${basename(aside)} – nothing deleted`
      : `old profile left in "${basename(path)}" (${reason}); starting fresh`,
  );
  return { kind: 'moved', note, aside };
}

function holdsAnything(dataDir: string): boolean {
  return existsSync(dataDir) && readdirSync(dataDir).length > 0;
}
