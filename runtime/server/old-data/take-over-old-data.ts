import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { ifBuilt } from '../../not-built.ts';
import { guarded, guardedAsync } from '../../storage/log/log.ts';
import { writeFileAtomic } from '../../storage/text-files/write-file-atomic.ts';
import type { Services } from '../services.ts';
import { readOldProfileNote } from './old-profile-note.ts';
import { leftEntries } from './report/left-entries.ts';
import { takeoverReport } from './report/takeover-report.ts';
import { OldDatabase } from './take/old-database.ts';
import { takeDatabase } from './take/take-database.ts';
import { takeFiles } from './take/take-files.ts';
import { takeSecrets } from './take/take-secrets.ts';
import { takeSettings } from './take/take-settings.ts';
import {
  changeTakeover,
  newTakeover,
  readTakeover,
  reportPath,
  type TakeoverRecord,
  writeTakeover,
} from './takeover-record.ts';

/**
 * Takes from a set-aside data folder what is safe to take, once per folder, and writes the person a report.
 * Nothing in that folder is changed. One that `stop` cut short leaves no record, so the next start does it again.
 */
export async function takeOverOldData(s: Services, stop?: AbortSignal): Promise<TakeoverRecord | undefined> {
  const note = readOldProfileNote(s.paths);
  if (!note) return undefined;
  await OldDatabase.removeCopies(s.paths.temp).catch(() => {});
  const done = readTakeover(s.paths);
  if (done?.source === note.path) {
    await guardedAsync(s.log, 'old secrets not taken over', () => takeDueSecrets(s, done, stop));
    return undefined;
  }

  const record = newTakeover(note, s.clock.now());
  if (existsSync(note.path)) {
    await takeFiles(s.paths, record);
    if (stop?.aborted) return undefined;
    record.settings = takeSettings(s.settings, note.path);
    record.left = [...leftEntries.keys()].filter((entry) => existsSync(join(note.path, entry)));
    await takeDatabase(s, record);
  }
  return stop?.aborted ? undefined : guarded(s.log, 'old data report not written', () => conclude(s, record));
}

function conclude({ paths, log }: Services, record: TakeoverRecord): TakeoverRecord {
  writeFileAtomic(reportPath(paths), takeoverReport(record));
  writeTakeover(paths, record);
  const { memory, skills, settings, secrets, chats, database } = record;
  log.info('old data taken over', {
    memory: memory.copied,
    skills: skills.copied,
    settings: settings.length,
    secrets: secrets.taken.length,
    unreadable: secrets.unreadable.length,
    chats: chats.count,
    database,
  });
  return record;
}

async function takeDueSecrets(s: Services, record: TakeoverRecord, stop?: AbortSignal): Promise<void> {
  if (!record.secretsDue?.length || !ifBuilt(s.secrets)) return;
  const old = await OldDatabase.open(record.source, s.paths.temp);
  await takeSecrets(s, old, record).finally(() => old.close());
  if (stop?.aborted) return;
  const { secrets, secretsDue } = record;
  writeFileAtomic(reportPath(s.paths), takeoverReport(record));
  changeTakeover(s.paths, { secrets, secretsDue });
  s.log.info('old secrets taken over', { taken: secrets.taken.length, unreadable: secrets.unreadable.length });
}
