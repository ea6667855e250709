import { cpSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, test } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { holdFile } from '../files/hold-file.ts';
import { runningCompany, runtimeLock } from './running-company.ts';
import { writeRuntimeJson } from './runtime-json.ts';

test('neither a copy of a running company’s folder nor one that has ended passes for running', () => {
  const parent = tempFolder();
  const [folder, link, copy] = ['company', 'link', 'copy'].map((name) => join(parent, name)) as [
    string,
    string,
    string,
  ];
  cpSync(tempFolder(), folder, { recursive: true });
  writeRuntimeJson(folder, 1234, 'otl_token');
  symlinkSync(folder, link);
  cpSync(folder, copy, { recursive: true });
  // The program of before, which another company may still run, has no lock.
  expect(runningCompany(folder)).toBeDefined();
  const lock = holdFile(runtimeLock(folder));
  const here = { port: 1234, pid: process.pid };
  expect([folder, link, copy].map(runningCompany)).toEqual(
    [here, here, undefined].map((each) => each && expect.objectContaining(each)),
  );
  // From here on, another program has its number.
  lock?.close();
  expect(runningCompany(folder)).toBeUndefined();
  // Another company looks at the same moment.
  const look = new Sqlite(runtimeLock(folder), { readonly: true }).exec('BEGIN; SELECT 1 FROM sqlite_schema');
  expect(runningCompany(folder)).toBeUndefined();
  look.close();
});
