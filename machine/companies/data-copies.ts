// Copies of a company's data file, each made before an update changed it.
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { eachField } from '../../common/columns.ts';
import { isPlainObject } from '../../common/json.ts';
import type { DataCopy } from '../../common/records/repair-state.ts';
import { newestFirst } from '../files/order-of-making.ts';
import { readJsonFile } from '../files/read-json-file.ts';

export function copiesDir(dataDir: string): string {
  return join(dataDir, 'backups', 'pre-upgrade');
}

export function copyFiles(dataDir: string, id: string): { data: string; manifest: string } {
  const base = join(copiesDir(dataDir), id);
  return { data: `${base}.db`, manifest: `${base}.json` };
}

/** Newest first. */
export function listPreUpgradeCopies(dataDir: string): DataCopy[] {
  return (attempt(() => readdirSync(copiesDir(dataDir))) ?? [])
    .filter((name) => name.endsWith('.json'))
    .flatMap((name) => {
      const copy = readCopyManifest(join(copiesDir(dataDir), name));
      return copy && `${copy.id}.json` === name && existsSync(copyFiles(dataDir, copy.id).data) ? copy : [];
    })
    .sort((a, b) => newestFirst(a, b) || b.schema - a.schema);
}

/** Only for a listed copy, so the id may come from outside. */
export function preUpgradeCopyPath(dataDir: string, id: string): string | undefined {
  return listPreUpgradeCopies(dataDir).some((copy) => copy.id === id) ? copyFiles(dataDir, id).data : undefined;
}

function readCopyManifest(file: string): DataCopy | undefined {
  const stored = readJsonFile(file);
  if (!isPlainObject(stored)) return undefined;
  const { id, appVersion, schema, createdAt, order, migratedAt } = stored;
  if (typeof id !== 'string' || typeof appVersion !== 'string') return undefined;
  if (typeof schema !== 'number' || typeof createdAt !== 'number') return undefined;
  return eachField<DataCopy>({
    id,
    appVersion,
    schema,
    bytes: Number(stored.bytes) || 0,
    createdAt,
    order: typeof order === 'number' ? order : undefined,
    migratedAt: typeof migratedAt === 'number' ? migratedAt : undefined,
    partial: stored.partial === true || undefined,
  });
}
