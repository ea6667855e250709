import { mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { testServices } from '../../../tests/support/test-services.ts';
import { openFileProblems } from '../../storage/text-files/open-file-problems.ts';
import { ModesStore } from './modes-store.ts';

const least = { key: 'audit', description: 'Checks.', instructions: 'I check.' };

test('a saved mode reads back as it was given, and names the skills that are not installed', async () => {
  const { modes, bus, skills } = await testServices();
  skills.save({ name: 'sums', body: 'I add.' });
  const heard: string[] = [];
  bus.on('modes.changed', ({ key }) => heard.push(key));
  const given = {
    key: '2026',
    name: "It's # mine",
    description: 'true',
    instructions: 'One\n---\nTwo',
    tools: ['web.*', '!shell.exec'],
    skills: ['sums', 'tax'],
    category: 'coding',
    minTier: 'strong',
  };
  expect(modes.save(given)).toEqual({ mode: { ...given, source: 'user' }, unknownSkills: ['tax'] });
  expect(
    modes
      .list()
      .map(({ key }) => key)
      .slice(0, 3),
  ).toEqual(['general', '2026', 'browser']);
  expect(modes.remove('2026')).toEqual({ restored: false });
  expect([modes.get('2026').key, heard]).toEqual(['general', ['2026', '2026']]);
});

test("the company's own mode stands in for a shipped one until it is removed", async () => {
  const { modes } = await testServices();
  const { workspace: _, ...shipped } = modes.get('research');
  const { mode } = modes.save({ key: ' Research ', workspace: '' });
  expect(mode).toEqual({ ...shipped, source: 'user', overrides: true });
  expect(modes.save({ key: 'deep', from: 'research' }).mode.instructions).toBe(shipped.instructions);
  expect(modes.remove('research')).toEqual({ restored: true });
  expect(() => modes.remove('research')).toThrow("'research' is a built-in mode and cannot be deleted.");
  expect(() => modes.remove('other')).toThrow("Mode 'other' not found.");
});

test('a bad mode is refused before anything is written', async () => {
  const { modes } = await testServices();
  const refusals: [object, string][] = [
    [{ key: '../x' }, 'key: mode keys are lowercase letters, digits and hyphens (at most 64).'],
    [{ from: 'other' }, "Mode 'other' not found."],
    [{ description: ' ' }, 'description: a mode needs a description (what kind of work it is for).'],
    [{ instructions: 'x'.repeat(20_001) }, 'instructions: at most 20000 characters.'],
    [{ tools: ['Web'] }, "tools: 'Web' is not a valid entry."],
    [{ minTier: '' }, 'minTier: one of any, strong, frontier.'],
  ];
  for (const [fields, message] of refusals) expect(() => modes.save({ ...least, ...fields })).toThrow(message);
  expect(modes.list().filter(({ source }) => source === 'user')).toEqual([]);
});

test('files written by hand show within seconds; a bad one is skipped with its reason', async () => {
  const { modes, paths, clock, log } = await testServices();
  modes.list();
  mkdirSync(join(paths.data, 'modes'));
  const files = { 'Good.MD': 'tools: a, b', 'bad.md': 'key: other', '_draft.md': 'name: [' };
  for (const [name, line] of Object.entries(files)) {
    writeFileSync(join(paths.data, 'modes', name), `---\ndescription: D\n${line}\n---\nText`);
  }
  clock.advance(3000);
  expect(modes.get('good')).toMatchObject({ name: 'Good', tools: ['a', 'b'] });
  const skipped = log.entries.filter(({ message }) => message === 'mode file skipped');
  expect(skipped.map(({ fields }) => fields!.error)).toEqual(["key: 'other' does not match the file name."]);
});

test('a data folder inside the workspace keeps no modes of its own', async () => {
  const services = await testServices();
  const modes = new ModesStore({ ...services, paths: { ...services.paths, workspace: dirname(services.paths.data) } });
  expect(() => modes.save(least)).toThrow('This runtime keeps no modes of its own');
  expect(modes.get('research').source).toBe('builtin');
});

test('a mistake in its file leaves a mode as it was, also after a restart, and loses no text', async () => {
  const services = await testServices();
  const { modes, paths } = services;
  modes.save({ ...least, tools: ['chat.*'] });
  const file = join(paths.data, 'modes', 'audit.md');
  const rejected = join(paths.data, 'modes', 'audit.rejected.md');
  const edit = '---\ndescription: Checks.\ntools: [Chat]\n---\nI check twice.';
  const problem = "tools: 'Chat' is not a valid entry.";
  writeFileSync(file, edit);
  writeFileSync(join(paths.data, 'modes', 'Fresh.md'), 'I have no header.');

  const restarted = new ModesStore(services);
  modes.invalidate();
  for (const store of [modes, restarted]) {
    expect(store.get('audit')).toMatchObject({ tools: ['chat.*'], instructions: 'I check.' });
    const problems = store.listFiles().filter((mode) => mode.problem);
    expect(problems).toMatchObject([
      { key: 'audit', file: 'audit.md', problem },
      { key: 'fresh', file: 'Fresh.md', problem: 'no front matter.' },
    ]);
  }
  const told = () =>
    openFileProblems.list().filter(({ label }) => ['modes/audit.md', 'modes/Fresh.md'].includes(label));
  expect(told()).toHaveLength(2);

  // A full disk, or an end of the app in the middle.
  const blocked = [file, rejected].map((path) => `${path}.${process.pid}.tmp`);
  for (const path of blocked) mkdirSync(path);
  expect(() => modes.save({ key: 'audit', name: 'Auditing' })).toThrow();
  for (const path of blocked) rmdirSync(path);
  modes.invalidate();
  expect(modes.get('audit').tools).toEqual(['chat.*']);

  modes.save({ key: 'audit', name: 'Auditing' });
  expect(readFileSync(rejected, 'utf8')).toBe(edit);
  for (const { key, file } of modes.listFiles()) if (file) modes.remove(key);
  expect([modes.get('audit').key, told()]).toEqual(['general', []]);
});
