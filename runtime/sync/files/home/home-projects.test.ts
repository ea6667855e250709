import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { writeFiles } from '../../../../tests/support/folder-files.ts';
import { insertRows } from '../../../../tests/support/insert-rows.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { repairNotesOf } from '../../../turns/repair-notes.ts';
import type { LinkPart } from '../../links/sync-links.ts';
import { ownPcs } from '../harness/own-pcs.test-support.ts';
import { clearStoredHomes } from './clear-stored-homes.ts';
import { isProjectPath } from './home-path.ts';

/** Ben works on the first PC, and is at home on both. */
async function bensProject(files: Record<string, string>) {
  const pcs = await ownPcs();
  const here = join(tempFolder(), 'site');
  mkdirSync(here);
  writeFiles(here, files);
  const { agents, db } = pcs.home.services;
  const ben = agents.create({ name: 'Ben', home: here, createdBy: 'human' }).id;
  const row = db.get('SELECT * FROM agents WHERE id = ?', [ben]);
  insertRows(pcs.laptop.services.db, 'agents', { ...row, space_id: null, manager_id: null });
  await pcs.exchange();
  const list = (root: string) => readdirSync(root, { recursive: true, encoding: 'utf8' }).sort();
  return { ...pcs, here, there: `${here} 2`, ben, list };
}

test('a project is the same on both PCs, but for what each makes for itself', async () => {
  const { here, there, exchange, list } = await bensProject({
    'src/a.ts': 'a',
    '.env': 'KEY',
    '.git/config': 'x',
    'node_modules/b/b.js': 'b',
  });
  expect(list(there)).toEqual(['.env', 'src', 'src/a.ts']);
  rmSync(join(here, 'src'), { recursive: true });
  writeFiles(there, { 'docs/b.md': 'b' });
  await exchange();
  expect([list(here).filter((path) => !/^(\.git|node_modules)/.test(path)), list(there)]).toEqual([
    ['.env', 'docs', 'docs/b.md'],
    ['.env', 'docs', 'docs/b.md'],
  ]);
});

test('a folder that vanished, or is another one now, deletes nothing elsewhere', async () => {
  const { laptop, here, there, ben, exchange, list } = await bensProject({ 'a.ts': 'a', 'b.ts': 'b' });
  renameSync(there, `${there} away`);
  laptop.services.clock.advance(5000);
  await exchange();
  expect([list(here), existsSync(there)]).toEqual([['a.ts', 'b.ts'], false]);
  const notes = () => repairNotesOf(laptop.services, ben, 'main');
  expect(notes()).toEqual([`My home project is not mirrored: ${here} is no longer there on PC 2.`]);

  mkdirSync(there);
  writeFileSync(join(there, 'a.ts'), 'mine');
  laptop.services.clock.advance(5000);
  await expect
    .poll(async () => {
      await exchange();
      return [list(here), list(there)];
    })
    .toEqual([
      ['a (PC 2).ts', 'a.ts', 'b.ts'],
      ['a (PC 2).ts', 'a.ts', 'b.ts'],
    ]);
});

test('a folder that was emptied by being made anew gets its files back', async () => {
  const { laptop, here, there, exchange, list } = await bensProject({ 'a.ts': 'a', 'b/c.ts': 'c' });
  rmSync(there, { recursive: true });
  mkdirSync(there);
  laptop.services.clock.advance(5000);
  for (const _ of ['seen', 'brought back']) await exchange();
  expect([list(here), list(there)]).toEqual([
    ['a.ts', 'b', 'b/c.ts'],
    ['a.ts', 'b', 'b/c.ts'],
  ]);
});

test('where the folder is closed to the agent, its project waits', async () => {
  const { laptop, here, there, exchange, list } = await bensProject({ 'a.ts': 'a' });
  const { settings, clock } = laptop.services;
  settings.update({ security: { mode: 'secure' } });
  clock.advance(5000);
  writeFileSync(join(here, 'b.ts'), 'b');
  await exchange();
  expect(list(there)).toEqual(['a.ts']);
  settings.update({ security: { mode: 'trust' } });
  clock.advance(5000);
  await exchange();
  expect(list(there)).toEqual(['a.ts', 'b.ts']);
});

test('its files go only to PCs on which the agent is at home', async () => {
  const { home, ben } = await bensProject({ 'a.ts': 'a' });
  const get = (rel: string) => home.ask('sync.file', { op: 'home', agentId: ben, rel, offset: 0 });
  expect(await get('a.ts')).toMatchObject({ size: 1 });
  await expect(get('../a.ts')).rejects.toThrow('That file is not here.');
  home.services.agents.update(ben, { homes: [home.services.pcs.self()?.id] });
  await expect(get('a.ts')).rejects.toThrow('travels only between the devices its agent is at home on');
});

test('stored homes are given up once, when every PC has said what it knows', async () => {
  const { home, ben } = await bensProject({});
  const { agents, pcs, sync } = home.services;
  const homesOf = () => agents.get(ben)?.homes ?? [];
  const stay = () => agents.update(ben, { homes: [pcs.self()?.id] });
  let steady: LinkPart['steady'];
  Object.assign(sync, { links: { join: (part: LinkPart) => ({ steady } = part) && (() => {}) } });
  stay();
  const [laptop] = pcs.own();
  onTestFinished(clearStoredHomes(home.services));
  expect(homesOf()).toHaveLength(1);
  steady?.({ id: 'pc-2', device: 2, user: 1 }, { isFresh: false });
  expect(homesOf()).toHaveLength(1);
  Object.assign(laptop as object, { caps: { version: '0.3.44' } });
  steady?.({ id: 'pc-2', device: 2, user: 1 }, { isFresh: false });
  expect(homesOf()).toEqual([]);
  stay();
  steady?.({ id: 'pc-2', device: 2, user: 1 }, { isFresh: false });
  expect(homesOf()).toHaveLength(1);
});

test.each([
  ['src/a.ts', true],
  ['.GIT/hooks/post-commit', false],
  ['.g\u200cit/config', false],
  ['git~1/config', false],
  ['a/node_modules/b.js', false],
  ['../x', false],
  ['a//b', false],
  ['aux.txt', false],
  ['a:b', false],
  ['a.', false],
  ['x.tamsel-part', false],
  ['photos/.tamsel-copy-0a1b/copy.part', false],
])('that %j travels is %s', (path, travels) => {
  expect(isProjectPath(path)).toBe(travels);
});
