import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { FakeHost } from '../../../fakes/fake-host.ts';
import { resourcesDir } from '../../../scripts/folders.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { desktopOptions } from '../../../tests/support/desktop-options.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { pathHere } from '../../media/paths/path-here.ts';
import { startRuntime } from '../../start/start-runtime.ts';
import { chooseWorkspace, remakeWorkspace, takeWorkspace } from './choose-workspace.ts';

/** A PC with a home folder, on which companies start as the desktop app starts them. */
function pc() {
  const home = tempFolder();
  const outside = { home, env: {} };
  const first = join(home, '.config', 'Tamsel');
  const companies = { first, dir: join(home, '.config', 'Tamsel Companies') };
  const shared = join(home, 'Ostrel');
  const start = async (dataDir: string, workspaceDir?: string) => {
    const options = desktopOptions(new FakeHost({ dataDir, resourcesDir, companies }));
    const runtime = await startRuntime({ ...options, outside: { ...options.outside, home }, workspaceDir });
    onTestFinished(() => runtime.shutdown('test'));
    return runtime;
  };
  const place = (dataDir: string) => chooseWorkspace({ dataDir, outside, hasWindow: true });
  /** Without a window. */
  const alone = (dataDir: string) => chooseWorkspace({ dataDir, outside, hasWindow: false });
  const begin = (dataDir: string) => writeFiles(dataDir, { 'ostrel.db': '' });
  return { home, first, companies, shared, start, place, alone, begin, second: join(companies.dir, 'company-2') };
}

test("a company's files are safe from the next company's of the same name, and go on being found", async () => {
  const { first, second, shared, start } = pc();
  const before = await start(second, shared);
  const { agents, chats } = before.services;
  const agent = agents.list()[0]!;
  const chat = chats.list()[0]!;
  const prices = join(shared, 'Price list.md');
  const system = join(second, 'agents', agent.id, 'SYSTEM.md');
  writeFiles(shared, {
    'Price list.md': 'Bakery',
    'secret.md': "another company's",
    'skills/bill/SKILL.md': `Add the prices from ${prices}.`,
    'shop/menu.md': 'Bread',
    'shop/deep/er.md': 'Rye',
    'no-mail.csv': 'jo@x.test',
  });
  writeFiles(second, { 'connectors/mail.json': '{"sales":{"contactStopFile":"no-mail.csv"}}' });
  writeFiles(second, { [`agents/${agent.id}/SYSTEM.md`]: `I work in \`${shared}/shop\`, never in ${shared}/gone.` });
  await before.services.chats.send({ conversationId: chat.id, authorId: agent.id, body: `See [it](<${prices}>).` });
  await before.shutdown('update');
  // The start after the update was killed in the middle of a copy.
  writeFiles(join(second, 'workspace'), { '.taking.part/menu.md': 'Bre' });

  const { services } = await start(second);
  const { workspace } = services.paths;
  const text = (path: string) => readFileSync(join(workspace, path), 'utf8');
  writeFiles(shared, { 'Price list.md': 'Studio' });

  expect(workspace).toBe(join(second, 'workspace'));
  expect(['Price list.md', 'shop/menu.md', 'shop/deep/er.md', 'no-mail.csv'].map(text)).toEqual([
    'Bakery',
    'Bread',
    'Rye',
    'jo@x.test',
  ]);
  expect(text('skills/bill/SKILL.md')).toBe(`Add the prices from ${join(workspace, 'Price list.md')}.`);
  expect(readFileSync(system, 'utf8')).toBe(`I work in \`${workspace}/shop\`, never in ${shared}/gone.`);
  expect(['secret.md', '.taking.part'].filter((path) => existsSync(join(workspace, path)))).toEqual([]);
  expect(existsSync(join(shared, 'shop/menu.md'))).toBe(true);
  await callMethod(services, 'files.openPath', { path: prices }, callers.window);
  expect((services.host as FakeHost).requests.at(-1)).toEqual(['openPath', join(workspace, 'Price list.md'), false]);

  expect((await start(first)).services.paths.workspace).toBe(shared);
});

test('what the person deletes after that stays deleted', async () => {
  const { second, shared, start } = pc();
  const before = await start(second, shared);
  writeFiles(shared, { 'skills/bill/SKILL.md': 'Bill' });
  await before.shutdown('update');
  const copy = join(second, 'workspace', 'skills');
  await (await start(second)).shutdown('quit');
  expect(existsSync(copy)).toBe(true);
  rmSync(copy, { recursive: true });
  await start(second);
  expect(existsSync(copy)).toBe(false);
});

test('one company alone works in the home folder, and stays the one', () => {
  const { home, first, second, shared, place, begin } = pc();
  const [lone, other] = [join(home, 'lone'), join(home, 'other')];
  const own = (folder: string) => join(folder, 'workspace');
  expect([lone, lone].map(place)).toEqual([shared, shared]);
  begin(lone);
  expect([first, other, second, lone].map(place)).toEqual([own(first), own(other), own(second), shared]);
  // The other one is gone: whoever has a folder by now keeps it.
  mkdirSync(own(other), { recursive: true });
  rmSync(lone, { recursive: true });
  expect([other, first].map(place)).toEqual([own(other), shared]);
  begin(first);
  rmSync(join(shared, '.tamsel-company.json'));
  expect([lone, first].map(place)).toEqual([own(lone), shared]);
});

test('a workspace that is gone is never replaced by an empty one, and moves along with the home folder', async () => {
  const { home, first, shared, start, place, alone } = pc();
  await (await start(first)).shutdown('quit');
  // Named for one start alone, and gone since.
  const given = join(home, 'given');
  await (await start(first, given)).shutdown('quit');
  rmSync(given, { recursive: true });
  expect(place(first)).toBe(shared);
  rmSync(shared, { recursive: true });
  const missing = expect.objectContaining({ stage: 'workspace_missing', message: expect.stringContaining(shared) });
  expect(() => place(first)).toThrow(missing);
  expect(alone(first)).toBe(shared);
  // Moved while the company was at work.
  const moved = join(home, 'Work');
  const running = await start(first);
  renameSync(shared, moved);
  await running.shutdown('update');
  expect(() => alone(first)).toThrow(missing);
  renameSync(moved, shared);
  await (await start(first)).shutdown('quit');
  rmSync(shared, { recursive: true });
  await expect(start(first)).rejects.toEqual(missing);
  expect(alone(first)).toBe(shared);
  // Emptied by the person.
  rmSync(shared, { recursive: true });
  mkdirSync(shared);
  expect(place(first)).toBe(shared);

  // Where a disk is connected, an empty folder stays when it is not.
  rmSync(shared, { recursive: true });
  mkdirSync(shared);
  const places = join(first, 'places.json');
  writeFileSync(places, readFileSync(places, 'utf8').replaceAll(/"disk": "[^"]*"/g, `"disk": "${shared}"`));
  for (const choose of [place, alone]) expect(() => choose(first)).toThrow(missing);
  expect(remakeWorkspace(first, home)).toBe(false);

  const disk = join(tempFolder(), 'disk');
  mkdirSync(disk);
  takeWorkspace(first, disk, home);
  expect([place(first), place(first)]).toEqual([disk, disk]);
});

test('links to files are followed after the home folder was renamed, and chosen folders stay open', async () => {
  const { home, first, start } = pc();
  const before = await start(first);
  const { paths } = before.services;
  writeFiles(paths.workspace, { 'plan.md': 'By train' });
  writeFiles(home, { 'Pictures/cat.txt': 'Cat' });
  const chosen = [join(home, 'Pictures'), '/elsewhere'];
  before.services.settings.update({ security: { mode: 'secure', writeFolders: chosen } });
  await before.shutdown('quit');
  const renamed = `${home}-2`;
  renameSync(home, renamed);
  onTestFinished(() => rmSync(renamed, { recursive: true, force: true }));
  const named = (path: string) => path.replace(home, renamed);

  const options = desktopOptions(new FakeHost({ dataDir: named(first), resourcesDir }));
  const { services, shutdown } = await startRuntime({
    ...options,
    outside: { ...options.outside, home: renamed },
    workspaceDir: undefined,
  });
  onTestFinished(() => shutdown('test'));
  expect(services.paths.workspace).toBe(named(paths.workspace));
  for (const path of [join(paths.workspace, 'plan.md'), join(home, 'Pictures/cat.txt')])
    expect(pathHere(services, path)).toBe(named(path));
  expect(services.settings.get().security?.writeFolders).toEqual(chosen.map(named));
  expect(pathHere(services, join(home, 'gone.md'))).toBe(join(home, 'gone.md'));
});
