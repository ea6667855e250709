import { Database } from '../database.ts';
import type { Log } from '../log/log.ts';
import { migrateSchema } from './migrate-schema.ts';

export interface OpenOptions {
  file: string;
  dataDir: string;
  /** The app's version. */
  version: string;
  now: () => number;
  log: Log;
}

export function openDataFile({ file }: OpenOptions): Database {
  const db = new Database(file);
  migrateSchema(db);
  return db;
}
