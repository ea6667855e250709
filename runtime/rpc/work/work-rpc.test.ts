import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runtimeLock } from '../../../machine/companies/running-company.ts';
import { holdFile } from '../../../machine/files/hold-file.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';

test('whoever stops all work in a window is told of a company that is only just starting', async () => {
  const services = await testServices();
  const dir = tempFolder();
  const bakery = join(dir, 'bakery');
  mkdirSync(bakery);
  writeFileSync(join(bakery, 'boot.json'), JSON.stringify({ version: '1.0.0', attempts: 1, phase: 'starting' }));
  const lock = holdFile(runtimeLock(bakery));
  Object.assign(services.host.app, { companies: { dir, first: services.paths.data } });
  let now = Date.now();
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => (now += 2000));
  onTestFinished(() => {
    clock.mockRestore();
    lock?.close();
  });
  expect(await callMethod(services, 'work.stop')).toMatchObject({ stopped: true, goOn: ['bakery'] });
});
