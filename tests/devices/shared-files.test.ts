import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFiles } from '../support/folder-files.ts';
import { ownPcs } from './two-pcs.ts';

test('files of the company follow from one PC to the other, and so do edits and removals', async () => {
  const [home, laptop] = await ownPcs();
  const at = (pc: typeof home, path: string) => join(pc.data, path);
  const read = (pc: typeof home, path: string) => existsSync(at(pc, path)) && readFileSync(at(pc, path), 'utf8');
  writeFiles(home.data, { 'theme.css': ':root { --text: red }', 'memory/company/rent.md': 'Due on the first.' });
  await expect.poll(() => read(laptop, 'memory/company/rent.md')).toBe('Due on the first.');
  await expect.poll(() => read(laptop, 'theme.css')).toContain('red');
  writeFiles(laptop.data, { 'memory/company/rent.md': 'Paid.' });
  await expect.poll(() => read(home, 'memory/company/rent.md')).toBe('Paid.');
  rmSync(at(home, 'memory/company/rent.md'));
  await expect.poll(() => read(laptop, 'memory/company/rent.md')).toBe(false);
});
