import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { keptCopies, measuredCopies } from './kept-copy.ts';

test('replaced data is as large as all its files', async () => {
  const data = tempFolder();
  const names = ['ostrel.db', ...Array.from({ length: 30 }, (_, n) => `blobs/${n}`)];
  writeFiles(
    join(data, 'before-restore-20270101-120000'),
    Object.fromEntries(names.map((name) => [name, 'x'.repeat(1000)])),
  );
  expect(await measuredCopies(keptCopies(data))).toMatchObject([{ bytes: 31_000 }]);
});
