import { readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { carryLibraryFiles, saveSkillTool } from './save-skill-tool.ts';

test.each([
  [{ name: 'a--b' }, 'name must be lowercase words joined by hyphens.'],
  [{ modes: ['x', 'y'] }, 'Unknown modes x, y. Modes: general, '],
  [{ name: 'mine', main: true }, 'The name "mine" is taken by another skill of mine.'],
  [{ changes: [{ new: 'z' }] }, 'Nothing was written: I give its whole body, or changes in it.'],
  [{ from: 'pdf' }, 'from: The library index could not be read (the public library has no address in this version).'],
])('skills.save refuses %j', async (args, refusal) => {
  const { services, ben } = await testCompany();
  const call = toolsOf(services, ben);
  await call('skills.save', { name: 'mine', body: 'x' });
  expect((await call('skills.save', { name: 'new', body: 'y', ...args })).text).toContain(refusal);
  expect([services.skills.get('new'), services.skills.get('mine')?.body]).toEqual([undefined, 'x']);
});

test("a company skill, however new, and a stranger's scripts need the setup right", async () => {
  const { services, ben } = await testCompany();
  const context = {
    ...toolsOf(services, ben).turn,
    services,
    callId: 'call',
    reader: new TurnReader(services, ben, undefined),
  };
  const needs = (args: object) => saveSkillTool.needs.more?.({ name: 'ours', body: 'x', ...args }, context);
  expect([needs({}), needs({ from: 'pdf', scripts: true })]).toEqual([[], [{ capability: 'setup' }]]);
  const path = join(services.paths.workspace, 'skills/ours');
  writeFileAtomic(join(path, 'SKILL.md'), 'Ours');
  expect([needs({}), needs({ main: true })]).toEqual([
    [expect.objectContaining({ capability: 'setup', path, eachTime: true })],
    [],
  ]);
});

test('a written description stays, and a made one follows the body', async () => {
  const { services, ben } = await testCompany();
  const saved = async (args: object) => {
    await toolsOf(services, ben)('skills.save', { name: 'ab', ...args });
    return services.skills.get('ab')?.info.description;
  };
  const to = (old: string, text: string) => ({ changes: [{ old, new: text }] });
  const steps = [
    { body: 'One' },
    to('One', 'Two'),
    { ...to('Two', 'Three'), description: 'Mine' },
    to('Three', 'Four'),
  ];
  const descriptions = [];
  for (const step of steps) descriptions.push(await saved(step));
  expect(descriptions).toEqual(['One', 'Two', 'Mine', 'Mine']);
});

test('whoever copies a skill with files beside it is told that they stay there', async () => {
  const { services, ben } = await testCompany();
  const call = toolsOf(services, ben);
  const mend = (old: string, text: string) =>
    call('skills.save', { name: 'whatsapp-bridge', changes: [{ old, new: text }] });
  const shipped = services.skills.get('whatsapp-bridge', ben)!.info.path;
  expect((await mend('like WhatsApp Web', 'as WhatsApp Web does')).text).toContain(`stay in ${shipped}: program.`);
  expect((await mend('as WhatsApp Web does', 'like WhatsApp Web')).text).not.toContain('stay in');
});

test('carried files stay in their folder, and scripts come only when asked for', async () => {
  const [folder, outside] = [tempFolder(), tempFolder()];
  symlinkSync(outside, join(folder, 'linked'));
  const files = ['a.md', 'scripts/b.sh', 'linked/c.md', '../d.md', '.github/e.md', 'gone.md'];
  const read = async (file: string) => (file === 'gone.md' ? Promise.reject(new Error('404')) : 'x\u200b');
  const first = await carryLibraryFiles(files, read, folder, false);
  expect(first.leftOut.map(({ why }) => why)).toEqual([
    'script',
    'not written',
    'not written',
    'not written',
    'not read',
  ]);
  expect(await carryLibraryFiles(files, read, folder, true)).toMatchObject({
    carried: ['scripts/b.sh'],
    sha256: { 'scripts/b.sh': sha256Hex('x') },
  });
  expect(readdirSync(outside)).toEqual([]);
});
