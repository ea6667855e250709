import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { writeFileAtomic } from './write-file-atomic.ts';

test('a file that cannot be written is named, and not the one beside it', () => {
  // Its neighbour's name is too long for the disk.
  const path = join(tempFolder(), 'a'.repeat(250));
  const failure = { code: 'ENAMETOOLONG', path, message: expect.not.stringContaining('.tmp') };
  expect(() => writeFileAtomic(path, 'x')).toThrow(expect.objectContaining(failure));
});
