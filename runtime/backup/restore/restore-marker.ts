import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText, isPlainObject } from '../../../common/json.ts';
import { pathParts } from '../../../machine/files/path-keys.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';

/** The file that makes the next start restore a backup. */
interface RestoreMarker {
  format: 'ostrel-restore';
  version: 1;
  /** The backup's folder. */
  path: string;
  stagedAt: number;
  /** The backup is to count as the latest on the person's other PCs, too. */
  whole?: true;
  /** It is opened as a company of its own, while the one that it was made from may go on. */
  copy?: true;
  /** There from the moment that the copy is whole and begins to replace the company. */
  exchange?: ExchangePlan;
}

export interface ExchangePlan {
  /** The folder, in the data folder, that takes what is replaced. */
  before: string;
  backupAt: number;
  /** How many stored files the backup's messages, tasks and notes lack. */
  missingFiles?: number;
  /** It counts as the latest on the person's other PCs, too. */
  whole?: true;
  /** What the copy brings. */
  entries: string[];
  /** What goes although the copy has nothing in its place. */
  gone: string[];
}

export function stageRestore(
  dataDir: string,
  folder: string,
  now: number,
  how: Pick<RestoreMarker, 'whole' | 'copy'> = {},
): void {
  const marker = { format: 'ostrel-restore', version: 1, path: resolve(folder), stagedAt: now } as const;
  writeMarker(dataDir, { ...marker, ...how });
}

export function hasStagedRestore(dataDir: string): boolean {
  return existsSync(markerFile(dataDir));
}

export function readMarker(dataDir: string): RestoreMarker {
  const marker: unknown = JSON.parse(readFileSync(markerFile(dataDir), 'utf8'));
  const isValid =
    isPlainObject(marker) &&
    marker.format === 'ostrel-restore' &&
    isAbsolute(String(marker.path)) &&
    (marker.exchange === undefined || isPlan(marker.exchange));
  return isValid ? (marker as unknown as RestoreMarker) : throwBadRequest('The restore marker is invalid.');
}

/** Its names become paths that are moved about. */
function isPlan(plan: unknown): plan is ExchangePlan {
  if (!isPlainObject(plan) || !Array.isArray(plan.entries) || !Array.isArray(plan.gone)) return false;
  return [plan.before, ...plan.entries, ...plan.gone].every(
    (name) => typeof name === 'string' && !isAbsolute(name) && !pathParts(name).includes('..'),
  );
}

export function writeMarker(dataDir: string, marker: RestoreMarker): void {
  writeFileAtomic(markerFile(dataDir), `${JSON.stringify(marker, null, 2)}\n`);
}

export function removeMarker(dataDir: string): void {
  rmSync(markerFile(dataDir), { force: true });
}

/** The person may look at what was not applied. */
export function setMarkerAside(dataDir: string): void {
  attempt(() => renameSync(markerFile(dataDir), join(dataDir, 'restore-failed.json')));
  attempt(() => removeMarker(dataDir));
}

/** The last restore, when the start after it could not apply it. */
export function failedRestore(dataDir: string): { at: number; error: string } | undefined {
  const { ok, at, error } = asObject(readJsonFile(join(dataDir, 'restore-result.json')));
  return ok === false && typeof at === 'number' ? { at, error: asText(error) } : undefined;
}

function markerFile(dataDir: string): string {
  return join(dataDir, 'restore-from.json');
}
