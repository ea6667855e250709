import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testServices } from '../../../tests/support/test-services.ts';
import { secretsFolder } from './secret-files.ts';

const value = 'correct-horse-9';

async function catalog() {
  const services = await testServices();
  const { secrets, secretFiles } = services;
  await secrets.save({ id: 'ci', label: 'CI', kind: 'token', value, description: '## Builds\n- id: no' });
  await secretFiles.reconcileAll();
  const path = (route: string) => join(secretsFolder(services), `${route}.md`);
  const read = (route: string) => (existsSync(path(route)) ? readFileSync(path(route), 'utf8') : undefined);
  async function edit(route: string, change: (text: string) => string | Buffer) {
    writeFileSync(path(route), change(read(route) ?? ''));
    // The second pass follows the vault's changes.
    await secretFiles.reconcileAll();
    await secretFiles.reconcileAll();
  }
  return { services, secrets, secretFiles, path, read, edit };
}

test('entries are renamed, moved and named ahead of their value, but never deleted, by their files', async () => {
  const { secrets, secretFiles, read, edit } = await catalog();
  await edit('keys', (text) => text.replace('## CI', '## Build server'));
  expect(secrets.list()).toMatchObject([{ label: 'Build server', description: '## Builds\n- id: no' }]);
  const renamed = read('keys');
  await edit('keys', () => '');
  expect(read('keys')).toBe(renamed);

  await edit('servers', () => `${renamed}\n\n## NAS\nNot ${value}`);
  expect([secrets.list()[0]?.route, read('keys')]).toEqual(['servers', undefined]);
  expect(secretFiles.missing()).toEqual([
    { id: 'sec_nas', name: 'NAS', purpose: 'Not secret://ci', kind: 'api_key', route: 'servers' },
  ]);
  expect(read('servers')).not.toContain(value);
  secrets.remove('ci');
  await edit('servers', (text) => `${text}\n`);
  expect([secretFiles.missing().length, secretFiles.notices()]).toEqual([1, []]);
  secrets.remove('sec_nas');
  await secretFiles.reconcileAll();
  expect([secretFiles.missing(), read('servers')]).toEqual([[], undefined]);
});

test.each<[string, string, (text: string) => string | Buffer]>([
  ['another kind', 'read-only', (text) => `${text.replace('kind: token', 'kind: note')}\nmine ${value}`],
  ['a long name', 'invalid', (text) => text.replace('## CI', `## mine ${value} ${'x'.repeat(120)}`)],
  ['words before the first entry', 'invalid', (text) => text.replace('## CI', `mine ${value}\n## CI`)],
  ['a second entry of one id', 'invalid', (text) => `${text}\n## mine ${value}\n- id: ci`],
  ['300 KB', 'too-large', (text) => `${text}\nmine ${value}\n${'x '.repeat(150_000)}`],
  ['UTF-16', 'not-text', (text) => Buffer.from(`\uFEFF${text}\nmine ${value}`, 'utf16le')],
])('a file with %s is put right, and the edit is kept beside it, masked', async (_, problem, change) => {
  const { secrets, secretFiles, read, edit } = await catalog();
  await edit('keys', change);
  expect(secretFiles.notices()).toMatchObject([{ id: 'keys', problem }]);
  expect(secrets.list()).toMatchObject([{ label: 'CI', kind: 'token' }]);
  expect(read('keys.rejected')).toContain('mine secret://ci');
  expect(`${read('keys')}${read('keys.rejected')}`).not.toContain(value);
});

test('an edit undoes no change that the vault had meanwhile', async () => {
  const { secrets, edit } = await catalog();
  await secrets.save({ id: 'ci', label: 'Renamed', kind: 'token' });
  await edit('keys', (text) => text.replace('Builds', 'Tests'));
  expect(secrets.list()).toMatchObject([{ label: 'Renamed', description: '## Tests\n- id: no' }]);
});

test.each([
  ['secure', 'yes', 'payment'],
  ['trust', 'ask', 'payment'],
  ['trust', 'yes', 'notes'],
] as const)(
  'in %s mode with money on "%s", an entry of Payment that is moved by its file is in %s',
  async (mode, money, route) => {
    const { services, secrets, read, edit } = await catalog();
    await edit('payment', () => read('keys') ?? '');
    services.settings.update({ security: { mode, money } });
    await edit('notes', () => read('payment') ?? '');
    expect(secrets.list()[0]?.route).toBe(route);
  },
);

test('a catalog that outgrows the limit of a file can still be edited', async () => {
  const { secrets, secretFiles, edit } = await catalog();
  for (let n = 0; n < 80; n++) await secrets.save({ label: `K${n}`, kind: 'token', description: 'word '.repeat(790) });
  await secretFiles.reconcileAll();
  await edit('keys', (text) => text.replace('## CI', '## Mine'));
  expect([secrets.find('ci')?.row.label, secretFiles.notices()]).toEqual(['Mine', []]);
});
