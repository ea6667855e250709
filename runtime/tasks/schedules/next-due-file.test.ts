import fs from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { NextDueFile } from './next-due-file.ts';

function setUp() {
  const folder = tempFolder();
  const log = memoryLog();
  const rename = vi.fn(fs.rename);
  const file = new NextDueFile(folder, { io: { ...fs, rename }, log });
  const textAfter = async (...times: (number | undefined)[]) => {
    for (const at of times) file.report(at);
    await file.flush();
    return fs.readFile(join(folder, 'next-due.json'), 'utf8');
  };
  return { folder, log, rename, textAfter };
}

test('writes only changes, and of a burst the first and the last', async () => {
  const { rename, textAfter } = setUp();
  expect(await textAfter(undefined)).toBe('{"at":null}\n');
  expect(await textAfter(1, 2, 3, 4.4)).toBe('{"at":4}\n');
  expect(await textAfter(4)).toBe('{"at":4}\n');
  expect(await textAfter(5, 6, 5)).toBe('{"at":5}\n');
  expect(rename).toHaveBeenCalledTimes(4);
});

test('a busy file is tried three times; a time that failed is written with the next report', async () => {
  const { folder, log, rename, textAfter } = setUp();
  const busy = Object.assign(new Error('busy'), { code: 'EBUSY' });
  rename.mockRejectedValueOnce(busy).mockRejectedValueOnce(busy);
  expect(await textAfter(1)).toBe('{"at":1}\n');

  rename.mockRejectedValueOnce(busy).mockRejectedValueOnce(busy).mockRejectedValueOnce(busy);
  expect(await textAfter(2)).toBe('{"at":1}\n');
  expect([log.problems(), await fs.readdir(folder)]).toEqual([['next-due file not written'], ['next-due.json']]);
  expect(await textAfter(2)).toBe('{"at":2}\n');
});
