import fs, { existsSync, renameSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { StoredFile } from '../../common/records/stored-file.ts';
import { hourMs } from '../../common/time/durations.ts';
import { callMethod } from '../../tests/support/call-method.ts';
import { writeFiles } from '../../tests/support/folder-files.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import type { RpcExtras } from '../server/rpc/rpc-extras.ts';
import { Portability } from './portability.ts';

async function portableCompany() {
  const company = await testCompany();
  const extras = { portability: new Portability(company.services) } as RpcExtras;
  const call = <Name extends string>(method: Name, params: object) =>
    callMethod(company.services, method, params, undefined, { extras });
  return { ...company, call };
}

test('an agent’s file has its texts and valid notes, masked, and nothing hidden, large or foreign', async () => {
  const { services, call } = await portableCompany();
  const { paths, secrets, agents, files } = services;
  const secret = 'correct-horse-battery-9';
  await secrets.save({ id: 'bank', label: 'Bank', kind: 'password', value: secret });
  const { id } = agents.create({ name: 'Orla / Sales!', createdBy: 'human' });
  agents.update(id, { instructions: `Say ${secret}.` });
  agents.update(id, { instructions: `Say ${secret}.\n\nMy father drinks.` }, 'agent');
  const many = Array.from({ length: 250 }, (_, n) => [`z/${String(n).padStart(3, '0')}.txt`, 'x']);
  writeFiles(join(paths.data, 'agents', id), {
    'agent.json': JSON.stringify({ id, home: '/srv', label: 'Sales' }),
    'keys.yml': `token: sk-${'a1'.repeat(20)}\nbank: ${secret}`,
    'face.png': 'x',
    '.notes/a.md': 'x',
    'large.md': 'x'.repeat(300_000),
    'HUMAN.md': 'My mother is ill.',
    'HUMAN.rejected.md': 'My sister is in debt.',
    'last-prompt.md': 'x',
    'last-run.md': 'x',
    ...Object.fromEntries(many),
  });
  const note = (until: string) => `---\ntitle: Rent\nkind: fact\n${until}---\n\nPay with ${secret}.\n`;
  writeFiles(join(paths.data, 'memory/agents', id), { 'a.md': note(''), 'b.md': note('valid-to: 2020-01-01\n') });

  const file = await call('agents.export', { id });
  const text = String(await files.read(file.id));
  const content = JSON.parse(text);
  expect(file).toMatchObject({ name: 'Orla  Sales.tamsel-agent.json', mime: 'application/json' });
  expect(file.note).toBe('54 files did not fit in.');
  expect(text).not.toMatch(/correct-horse|sk-a1/);
  expect(content.agent).toMatchObject({
    name: 'Orla / Sales!',
    instructions: expect.stringContaining('secret://bank'),
  });
  const names = Object.keys(content.files);
  expect([names.length, names.at(-1), names.filter((name) => /png|large|notes|last/.test(name))]).toEqual([
    200,
    'z/196.txt',
    [],
  ]);
  expect(JSON.parse(content.files['agent.json'])).toEqual({ label: 'Sales' });
  expect(content.knowledge.map(({ body }: { body: string }) => body.trim())).toEqual(['Pay with secret://bank.']);

  const without = await call('agents.export', { id, includeKnowledge: false });
  expect(JSON.parse(String(await files.read(without.id))).knowledge).toEqual([]);
  const withLines = await call('agents.export', { id, includeLines: true });
  const linesIn = async (one: StoredFile) => String(await files.read(one.id)).match(/My (mother|father|sister)/g);
  expect(await linesIn(file)).toBeNull();
  expect(new Set(await linesIn(withLines))).toEqual(new Set(['My mother', 'My father', 'My sister']));
});

test('an export says how many notes did not fit in', async () => {
  const { services, call } = await portableCompany();
  const { id } = services.agents.create({ name: 'Orla', createdBy: 'human' });
  const text = '---\ntitle: Rent\nkind: fact\n---\n\nPaid.\n';
  const notes = Array.from({ length: 505 }, (_, n) => [`${n}.md`, text]);
  writeFiles(join(services.paths.data, 'memory/agents', id), Object.fromEntries(notes));
  expect((await call('agents.export', { id })).note).toBe('5 older notes did not fit in.');
});

test('one backup runs at a time, and a restore takes its folder or its manifest', async () => {
  const { services, call } = await portableCompany();
  const { data } = services.paths;
  const file = await services.files.put(Buffer.from('The contract'));
  const first = call('system.backup', {});
  await expect(call('system.backup', {})).rejects.toThrow('A backup is already running.');
  // The backup has read already which files there are.
  const blob = services.files.path(file.id);
  expect([services.files.remove(file.id), services.files.get(file.id), existsSync(blob)]).toEqual([
    true,
    undefined,
    true,
  ]);
  const { path, leftOut } = await first;
  expect(leftOut).toBe(services.paths.workspace);
  services.clock.advance(hourMs);
  services.files.reconcileOrphans();
  await services.files.reclaimer.idle();
  expect(existsSync(blob)).toBe(false);
  await call('system.restore', { path: join(path, 'manifest.json') });
  expect((await call('system.restoreStatus', {})).staged).toMatchObject({ path });

  const refused: [method: string, params: object, refusal: string][] = [
    ['system.restore', { path: 'backup' }, 'an absolute path'],
    ['system.restore', { path: join(data, 'agents') }, 'Choose a backup outside the data folder.'],
    ['system.backup', { dir: 'backup' }, 'an absolute path'],
    ['system.backup', { dir: join(data, 'agents', 'b') }, 'Choose a backup folder outside the data folder.'],
  ];
  for (const [method, params, refusal] of refused) await expect(call(method, params)).rejects.toThrow(refusal);
});

test('the last backup is known wherever it lies, and said to be away when its folder is', async () => {
  const { services, call } = await portableCompany();
  const last = async () => (await call('system.restoreStatus', {})).lastBackup;
  const own = await call('system.backup', {});
  expect(await last()).toMatchObject({ path: own.path });

  const stick = join(tempFolder(), 'stick');
  services.clock.advance(hourMs);
  await call('system.backup', { dir: stick });
  const known = { path: stick, createdAt: services.clock.now() };
  const broken = new Portability(services).backup(join(tempFolder(), 'b'), () => Promise.reject(new Error('Full.')));
  await expect(broken).rejects.toThrow('Full.');
  expect(await last()).toEqual(known);
  renameSync(stick, `${stick}-away`);
  expect(await last()).toEqual({ ...known, away: true });

  services.clock.advance(hourMs);
  const { path } = await call('system.backup', {});
  expect(await last()).toMatchObject({ path, createdAt: services.clock.now() });
});

test('an export says how many files could not be read', async () => {
  const { services, call } = await portableCompany();
  const { id } = services.agents.create({ name: 'Orla', createdBy: 'human' });
  writeFiles(join(services.paths.data, 'agents', id), { 'plan.md': 'x' });
  const read = fs.promises.readFile;
  const spy = vi.spyOn(fs.promises, 'readFile').mockImplementation((path, how) => {
    const isOpen = !String(path).endsWith('plan.md');
    return isOpen ? read(path, how) : Promise.reject(Object.assign(new Error('no access'), { code: 'EACCES' }));
  });
  syncBuiltinESMExports();
  onTestFinished(() => syncBuiltinESMExports());
  const { note } = await call('agents.export', { id }).finally(() => spy.mockRestore());
  expect(note).toBe('1 file or folder could not be read.');
});
