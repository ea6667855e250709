import { cpSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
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
  const lock = holdFile(runtimeLock(folder));
  const here = { port: 1234, pid: process.pid };
  expect([folder, link, copy].map(runningCompany)).toEqual(
    [here, here, undefined].map((each) => each && expect.objectContaining(each)),
  );
  // From here on, another program has its number.
  lock?.close();
  expect(runningCompany(folder)).toBeUndefined();
});
