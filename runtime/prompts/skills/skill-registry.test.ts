import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { agentSkillsDir } from '../../storage/agent-folder.ts';
import { scanSkills } from './scan-skills.ts';

function put(folder: string, text: string | Buffer): string {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'SKILL.md'), text);
  return join(folder, 'SKILL.md');
}

test("an agent sees its own copy, then its manager's, then the company's; a colleague's is not offered", async () => {
  const { services, mara, ben, ida, theo } = await testCompany();
  const { skills, agents } = services;
  skills.save({ name: 'deploy', body: 'Ben', ownerAgentId: ben });
  skills.save({ name: 'deploy', body: 'Mara', ownerAgentId: mara });
  skills.save({ name: 'own', body: 'Ben', ownerAgentId: ben, main: true });
  put(join(services.paths.workspace, 'skills/deploy'), 'Company');
  services.clock.advance(3000);
  const bodies = [ben, ida, theo, undefined].map((id) => skills.get('deploy', id)?.body);
  expect(bodies).toEqual(['Ben', 'Mara', 'Company', 'Company']);
  for (const id of [ben, ida]) expect(skills.routed(agents.require(id)).map(({ name }) => name)).not.toContain('own');
  expect(skills.mainFor(agents.require(ben))).toMatchObject([{ name: 'own', main: true }]);
  expect(() => skills.save({ name: 'deploy', body: 'x', ownerAgentId: ben, main: true })).toThrow('is taken by');
});

test('a save keeps modes, marks and "always", and names that look like numbers read back', async () => {
  const { skills, paths } = await testServices();
  const marks = 'derived-from: ["library:a@111111", "url:https://x.example/a,b"]';
  const file = put(join(paths.workspace, 'skills/007'), `---\nmodes: web\nalways: true\n${marks}\n---\nOld`);
  skills.save({ name: '007', description: 'Say "hi"', body: ' New ', derivedFrom: ['library:a@222222'] });
  expect(readFileSync(file, 'utf8')).toBe(
    '---\nname: "007"\ndescription: "Say \\"hi\\""\nderived-from: ["url:https://x.example/a,b","library:a@222222"]\nmetadata:\n  modes: [web]\n  always: true\n---\n\nNew\n',
  );
  expect(skills.save({ name: '007', body: 'x', modes: ['1e3', 'null'] }).modes).toEqual(['1e3', 'null']);
});

test.each([
  ['a skill of another name', Buffer.from('---\nname: release\n---\nMine')],
  ['a file that cannot be read', Buffer.from([0x4d, 0xff])],
])('a save never writes over %s', async (_, text) => {
  const { skills, paths } = await testServices();
  const file = put(join(paths.workspace, 'skills/deploy'), text);
  expect(() => skills.save({ name: 'deploy', body: 'x' })).toThrow('A different skill already uses that name.');
  expect(readFileSync(file)).toEqual(text);
});

test('a text that could not be read back leaves the name free', async () => {
  const { skills } = await testServices();
  expect(() => skills.save({ name: 'deploy', body: 'One\0Two' })).toThrow('without NUL characters');
  expect(skills.save({ name: 'deploy', body: 'One' }).name).toBe('deploy');
});

test('a save refuses a name that a file has', async () => {
  const { skills, paths } = await testServices();
  mkdirSync(join(paths.workspace, 'skills'), { recursive: true });
  writeFileSync(join(paths.workspace, 'skills/deploy'), 'A list');
  expect(() => skills.save({ name: 'deploy', body: 'x' })).toThrow('A file already has that name.');
});

test('the index holds 30: named ones first, then those of the mode', async () => {
  const { services, ben } = await testCompany();
  const shared = (name: string, text = 'x') => put(join(services.paths.workspace, 'skills', name), text);
  for (let n = 0; n < 31; n++) shared(`a${n}`);
  shared('x-elsewhere', '---\nmodes: [web]\n---\nx');
  shared('y-fitting', '---\nmodes: [general]\n---\nx');
  shared('z-named', '---\nmodes: [web]\n---\nx');
  services.skills.invalidate();
  const index = services.skills.indexFor(
    { ...services.agents.require(ben), skills: ['z-named'] },
    services.modes.get('general'),
  );
  expect([index.length, ...index.slice(0, 3).map(({ name }) => name)]).toEqual([30, 'z-named', 'y-fitting', 'a0']);
});

test("what is wrong among an agent's main skills is named", async () => {
  const { services, ben } = await testCompany();
  const folder = agentSkillsDir(services.paths.data, ben);
  const named = (name: string) => `---\nname: ${name}\ndescription: About\n---\nx`;
  const files = { '': 'x', a: named('a'), b: named('a'), c: named('My Skill'), 'd/e': named('e'), f: 'x', g: '\0' };
  for (const [sub, text] of Object.entries(files)) put(join(folder, sub), text);
  const { skillProblems = [] } = services.agentCore.info(ben, true);
  expect(skillProblems.map(({ folder, problem }) => `${folder}:${problem}`).join(' ')).toBe(
    ':misplaced b:name-taken c:no-name d/e:misplaced f:no-description g:not-text',
  );
});

test('a scan of a project skips generated folders and links, and says where it stopped', () => {
  const root = tempFolder();
  put(join(root, '.claude/skills/Größe'), '# Sizes\nMeasure\u200b twice before cutting.');
  for (const route of ['node_modules/x', '.git/x', 'a/b/c/d/e']) put(join(root, route), 'Hidden from the scan.');
  mkdirSync(join(root, 'linked'));
  symlinkSync(join(root, '.git/x/SKILL.md'), join(root, 'linked/SKILL.md'));
  expect(scanSkills(root, { authority: 'external', describe: true })).toMatchObject({
    skills: [{ name: 'grosse', description: 'Sizes: Measure twice before cutting.', fallback: true, trusted: false }],
    truncated: true,
  });
});
