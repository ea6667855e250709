import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFiles } from '../support/folder-files.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ownPcs } from './two-pcs.ts';

test('files of the company follow from one PC to the other, and so do edits and removals', async () => {
  const [home, laptop] = await ownPcs();
  const read = (pc: RuntimeProcess, path: string) =>
    existsSync(join(pc.data, path)) && readFileSync(join(pc.data, path), 'utf8');
  const rent = 'memory/company/rent.md';
  writeFiles(home.data, { 'theme.css': ':root { --text: red }', [rent]: 'Due on the first.' });
  const { id } = await home.call('agents.create', { name: 'Mara', instructions: 'I pay the rent.' });
  await expect.poll(() => read(laptop, rent)).toBe('Due on the first.');
  await expect.poll(() => read(laptop, 'theme.css')).toContain('red');
  await expect.poll(() => read(laptop, `agents/${id}/SYSTEM.md`)).toContain('I pay the rent.');
  writeFiles(laptop.data, { [rent]: 'Paid.' });
  await expect.poll(() => read(home, rent)).toBe('Paid.');
  rmSync(join(home.data, rent));
  await expect.poll(() => read(laptop, rent)).toBe(false);
  // Nobody wrote two versions of anything.
  const copies = [home, laptop].map(({ data }) =>
    readdirSync(data, { recursive: true, encoding: 'utf8' }).filter((name) => name.includes('.rejected')),
  );
  expect(copies).toEqual([[], []]);
});
