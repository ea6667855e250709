import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readOldProfileNote } from '../../../machine/companies/old-profile-note.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import {
  changeTakeover,
  newTakeover,
  readTakeover,
  reportPath,
  type TakeoverRecord,
  writeTakeover,
} from '../../storage/takeover-record.ts';
import { leftEntries } from './report/left-entries.ts';
import { takeoverReport } from './report/takeover-report.ts';
import { OldDatabase } from './take/old-database.ts';
import { takeDatabase } from './take/take-database.ts';
import { takeFiles } from './take/take-files.ts';
import { takeSecrets } from './take/take-secrets.ts';
import { takeSettings } from './take/take-settings.ts';

/**
 * Takes from a set-aside data folder what is safe to take, once per folder, and writes the person a report.
 * Nothing in that folder is changed. One that `stop` cut short leaves no record, so the next start does it again.
 */
export async function takeOverOldData(services: Services, stop?: AbortSignal): Promise<TakeoverRecord | undefined> {
  const note = readOldProfileNote(services.paths.data);
  if (!note) return undefined;
  await OldDatabase.removeCopies(services.paths.temp).catch(() => {});
  const done = readTakeover(services.paths);
  if (done?.source === note.path) {
    await guardedAsync(services.log, 'old secrets not taken over', () => takeDueSecrets(services, done, stop));
    return undefined;
  }

  const record = newTakeover(note, services.clock.now());
  if (existsSync(note.path)) {
    await takeFiles(services.paths, record);
    if (stop?.aborted) return undefined;
    record.settings = takeSettings(services.settings, note.path);
    record.left = [...leftEntries.keys()].filter((entry) => existsSync(join(note.path, entry)));
    await takeDatabase(services, record);
  }
  return stop?.aborted
    ? undefined
    : guarded(services.log, 'old data report not written', () => conclude(services, record));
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

async function takeDueSecrets(services: Services, record: TakeoverRecord, stop?: AbortSignal): Promise<void> {
  if (!record.secretsDue?.length) return;
  const old = await OldDatabase.open(record.source, services.paths.temp);
  await takeSecrets(services, old, record).finally(() => old.close());
  if (stop?.aborted) return;
  const { secrets, secretsDue } = record;
  writeFileAtomic(reportPath(services.paths), takeoverReport(record));
  changeTakeover(services.paths, { secrets, secretsDue });
  services.log.info('old secrets taken over', { taken: secrets.taken.length, unreadable: secrets.unreadable.length });
}
