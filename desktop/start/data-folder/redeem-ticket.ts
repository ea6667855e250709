import { statSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { OldProfileNote } from '../../../common/records/old-profile-note.ts';
import { isHeld } from '../../../machine/companies/is-held.ts';
import { readOldProfileNote, writeOldProfileNote } from '../../../machine/companies/old-profile-note.ts';
import { samePath } from '../../../machine/files/path-keys.ts';
import type { FolderFacts } from './check-data-folder.ts';
import { dataSchema, hasDataFile, knownSchema, oldestSchema } from './data-schema.ts';
import { asideFolder, exchangeFolders, Stranded, startFreshFolder } from './exchange-folders.ts';
import { isOldLayout, legacyFolder } from './find-data-problem.ts';
import { takeTicket } from './repair-ticket.ts';

export type Redeemed =
  | { kind: 'moved'; note: OldProfileNote; aside: string }
  /** `told`: the runtime tells the person. */
  | { kind: 'failed'; message: string; restore?: true; told?: true };

type Facts = FolderFacts & { now: number };

const notMoved: Redeemed = {
  kind: 'failed',
  message: 'Your data folder was not moved. Close other Tamsel windows or apps using it, then try again.',
};

/** Does what the repair screen was asked for, before anything opens the folder. Nothing is deleted. */
export function redeemRepairTicket(given: FolderFacts, id: string): Redeemed {
  const facts = { ...given, now: given.now ?? Date.now() };
  const { dataDir, version, now } = facts;
  try {
    // It may be a link, such as to another disk. Then that is what moves.
    if (!statSync(dataDir).isDirectory() || isHeld(dataDir)) return notMoved;
    const ticket = takeTicket(dataDir, version, id, now);
    if (!ticket) return notMoved;
    return ticket.restore ? bringBackOldData(facts, ticket.appSchema) : startFresh(facts, ticket.schema);
  } catch {
    return notMoved;
  }
}

function startFresh({ dataDir, now }: Facts, told?: number): Redeemed {
  const aside = asideFolder(dataDir, now);
  const isOld = isOldLayout(dataDir);
  const schema = isOld ? knownSchema(legacyFolder(dataDir)) : (told ?? knownSchema(dataDir));
  const note = dropUndefined<OldProfileNote>({
    reason: isOld ? 'old_folder' : 'start_fresh',
    path: isOld ? legacyFolder(dataDir) : aside,
    at: now,
    schema: schema && schema > 0 ? schema : undefined,
  });
  try {
    startFreshFolder(dataDir, aside, note);
  } catch (error) {
    if (!(error instanceof Stranded)) return notMoved;
    const message = `Tamsel could not finish starting fresh. Your data is safe in ${aside}. Nothing was deleted.`;
    return { kind: 'failed', message };
  }
  return { kind: 'moved', note, aside };
}

function bringBackOldData({ dataDir, now, note: line }: Facts, appSchema: number): Redeemed {
  const old = readOldProfileNote(dataDir);
  const fail = (message: string): Redeemed => {
    const told = old && attempt(() => noteProblem(dataDir, old, message));
    line(`old profile not brought back: ${message}`);
    return { kind: 'failed', message, restore: true, told };
  };
  if (!old || !isRestorable(dataDir, old.path, appSchema)) {
    return fail('Your old data could not be brought back: this Tamsel can no longer open it. Nothing was moved.');
  }
  const aside = asideFolder(dataDir, now);
  const newer = knownSchema(dataDir);
  try {
    exchangeFolders(dataDir, aside, old.path);
  } catch (error) {
    if (!(error instanceof Stranded)) {
      return fail(
        'Your old data could not be brought back: its folder is in use. Close other Tamsel windows or apps using it, then try again. Nothing was moved.',
      );
    }
    const message = `Tamsel could not bring back your old data. Your newer data is safe in ${aside}. Nothing was deleted.`;
    return { kind: 'failed', restore: true, message };
  }
  const note = dropUndefined<OldProfileNote>({ reason: 'restored', path: aside, at: now, schema: newer });
  if (!attempt(() => writeOldProfileNote(dataDir, note) ?? true)) {
    line(`old profile brought back; its note could not be written – the newer data is in ${basename(aside)}`);
  }
  const schema = knownSchema(dataDir) ?? '?';
  line(`old profile brought back (schema ${schema}); the newer one set aside: ${basename(aside)} – nothing deleted`);
  return { kind: 'moved', note, aside };
}

function noteProblem(dataDir: string, old: OldProfileNote, message: string): true {
  const { restoreOffered, ...note } = old;
  writeOldProfileNote(dataDir, { ...note, restoreProblem: message });
  return true;
}

function isRestorable(dataDir: string, folder: string, appSchema: number): boolean {
  if (samePath(folder, dataDir) || !samePath(dirname(folder), dirname(dataDir))) return false;
  if (!attempt(() => statSync(folder))?.isDirectory() || !hasDataFile(folder) || isHeld(folder)) return false;
  const schema = dataSchema(folder);
  return typeof schema === 'number' && schema >= oldestSchema && schema <= appSchema;
}
