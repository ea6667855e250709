import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { memoryLog } from '../../tests/support/memory-log.ts';
import { fetchStoredFile } from './fetch-stored-file.ts';
import { ownPcs } from './files/harness/own-pcs.test-support.ts';

test('a stored file that was lost here comes from another PC, once for all who ask', async () => {
  const { home, laptop, link } = await ownPcs();
  const [here, there] = [home.services, laptop.services];
  const { id } = await here.files.put(Buffer.from('A picture'), 'picture.txt');
  await there.files.put(Buffer.from('A picture'), 'picture.txt');
  const path = here.files.path(id);
  rmSync(path);
  link.isUp = false;
  expect([await fetchStoredFile(here, id), existsSync(path)]).toEqual([false, false]);
  link.isUp = true;
  const calls = vi.spyOn(here.devices, 'call');
  expect(await Promise.all([fetchStoredFile(here, id), fetchStoredFile(here, id)])).toEqual([true, true]);
  expect([readFileSync(path, 'utf8'), calls.mock.calls.length]).toEqual(['A picture', 1]);

  rmSync(path);
  writeFileSync(there.files.path(id), 'Something else');
  Object.assign(here, { log: memoryLog() });
  expect([await fetchStoredFile(here, id), await fetchStoredFile(here, '../x'), existsSync(path)]).toEqual([
    false,
    false,
    false,
  ]);
});
