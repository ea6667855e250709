import { closeSync, fstatSync, mkdirSync, openSync, readdirSync, readSync, rmSync, writeFileSync } from 'node:fs';
import { release } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { DataCopy, RepairState } from '../../../common/records/repair-state.ts';
import { redactText } from '../../../common/redaction/redact-text.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { dateStamp } from '../../../common/time/date-stamp.ts';
import { schemaVersionOf } from '../../storage/data-file/schema-version.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { Database } from '../../storage/database.ts';

interface DiagnosticsFacts {
  dataDir: string;
  version: string;
  state: RepairState;
  now: number;
  sandboxOff: boolean;
  /** Masks the saved secrets, once there is a vault. */
  mask?(text: string): string;
}

const keptFiles = 5;
const logTail = { bytes: 64 * 1024, lines: 200 };

/** A text that the person can send to somebody who helps. */
export function writeDiagnostics(facts: DiagnosticsFacts): { path: string; bytes: number } {
  const { dataDir, now, mask = (text) => text } = facts;
  const folder = join(dataDir, 'diagnostics');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, `diagnostics-${dateStamp(now, { seconds: true })}.txt`);
  const text = redactText(mask(diagnosticsText(facts)));
  writeFileSync(path, text, { mode: 0o600 });
  const older = readdirSync(folder).filter((name) => /^diagnostics-.*\.txt$/.test(name));
  for (const name of older.sort().reverse().slice(keptFiles)) attempt(() => rmSync(join(folder, name)));
  return { path, bytes: Buffer.byteLength(text) };
}

function diagnosticsText({ dataDir, version, state, now, sandboxOff }: DiagnosticsFacts): string {
  const { electron } = process.versions;
  const lines = [
    'Tamsel diagnostics',
    `Created: ${isoTime(now)}`,
    `App version: ${version}`,
    `Platform: ${process.platform} ${process.arch} (${release()}), ${process.version}${electron ? `, ${electron}` : ''}`,
    `Data folder: ${dataDir}`,
    ...(sandboxOff ? ['Browser sandbox: OFF (Tamsel was started with --no-sandbox)'] : []),
    `Data schema: ${schemaOf(dataDir)} (this app: ${state.appSchema})`,
    `Repair screen: ${state.active ? 'shown' : 'not shown'}`,
    ...problemLines(state.problem),
    `Copies from before updates:${state.backups.length === 0 ? ' none' : ''}`,
    ...state.backups.map(copyLine),
    '',
    `Recent runtime log (last ${logTail.lines} lines):`,
    ...(attempt(() => lastLines(join(dataDir, 'logs', 'runtime.log'))) ?? ['(no runtime log)']),
    '',
  ];
  return `${lines.join('\n')}\n`;
}

function problemLines(problem: RepairState['problem']): string[] {
  if (!problem) return [];
  const { code, attempts, at, version, detail } = problem;
  const starts = attempts === undefined ? '' : ` after ${attempts} starts`;
  return [`Start problem: ${code}${starts} (${isoTime(at)}, version ${version})`, ...(detail ? [`  ${detail}`] : [])];
}

function copyLine({ id, appVersion, schema, bytes, createdAt }: DataCopy): string {
  const size = (bytes / mebibyte).toFixed(1);
  return `  ${id}: version ${appVersion}, schema ${schema}, ${size} MB, ${isoTime(createdAt)}`;
}

function isoTime(time: number): string {
  return attempt(() => new Date(time).toISOString()) ?? 'unknown';
}

function schemaOf(dataDir: string): number | 'unknown' {
  const read = () => {
    const db = new Database(databaseFile({ data: dataDir }), { readonly: true });
    try {
      return schemaVersionOf(db);
    } finally {
      db.close();
    }
  };
  return attempt(read) || 'unknown';
}

function lastLines(path: string): string[] {
  const file = openSync(path, 'r');
  try {
    const { size } = fstatSync(file);
    const start = Math.max(0, size - logTail.bytes);
    const bytes = Buffer.alloc(size - start);
    const length = readSync(file, bytes, 0, bytes.length, start);
    const lines = bytes.toString('utf8', 0, length).split('\n');
    // The first one may be cut.
    return lines
      .slice(start > 0 ? 1 : 0)
      .filter(Boolean)
      .slice(-logTail.lines);
  } finally {
    closeSync(file);
  }
}
