import { expect, test, vi } from 'vitest';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { writeFiles } from '../tools.test-support.ts';

const denied = Object.assign(new Error('denied'), { code: 'EACCES' });
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>();
  const unlessClosed = (name: 'readdir' | 'stat') => {
    const run = fs[name] as (...args: unknown[]) => unknown;
    return (...args: unknown[]) => (/closed/.test(String(args[0])) ? Promise.reject(denied) : run(...args));
  };
  return { ...fs, readdir: unlessClosed('readdir'), stat: unlessClosed('stat') };
});

test('a search says what it could not look into, also where it found something', async () => {
  const { services, mara } = await testCompany();
  const long = 'x'.repeat(1.1 * 2 ** 20);
  writeFiles(services.paths.workspace, { 'a.txt': 'Rent', 'closed/b.txt': 'Rent', 'closed.txt': 'Rent', long });
  const call = toolsOf(services, mara);
  const search = async (query: string) => (await call('files.search', { query, content: true, path: '.' })).text;
  const leftOut =
    'Left out: 1 folder that cannot be read; 1 file that cannot be read; 1 file of more than 1 MB, which only files.read reads.';
  expect(await search('Rent')).toBe(`a.txt:1: Rent\n[${leftOut}]`);
  expect(await search('Lease')).toMatch(new RegExp(`^Nothing found\\. .* ${leftOut}$`));
});
