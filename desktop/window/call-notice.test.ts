import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { runtimeLock } from '../../machine/companies/running-company.ts';
import { writeRuntimeJson } from '../../machine/companies/runtime-json.ts';
import { holdFile } from '../../machine/files/hold-file.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { CallNotice } from './call-notice.ts';

test('whoever begins a call while they talk in another company is told; a call that a crash left counts for nothing', () => {
  const parent = tempFolder();
  const companies = { first: join(parent, 'Studio'), dir: join(parent, 'more') };
  const bakery = join(companies.dir, 'bakery');
  const told: string[] = [];
  const noticeOf = (dataDir: string) => {
    mkdirSync(dataDir, { recursive: true });
    return new CallNotice({ companies, dataDir }, (_, body) => told.push(body));
  };
  const [here, there] = [noticeOf(companies.first), noticeOf(bakery)];
  there.set(true);
  here.set(true);
  expect(told).toEqual([]);

  here.set(false);
  writeRuntimeJson(bakery, 1, 'otl_token');
  const lock = holdFile(runtimeLock(bakery));
  onTestFinished(() => lock?.close());
  here.set(true);
  here.set(true);
  expect(told).toEqual([expect.stringContaining('You are in a call in bakery, too.')]);
  here.set(false);
  there.set(false);
  here.set(true);
  expect(told).toHaveLength(1);
});
