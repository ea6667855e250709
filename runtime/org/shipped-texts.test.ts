import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { testServices } from '../../tests/support/test-services.ts';
import { parseAgentTemplate } from './agents/agent-templates.ts';
import { standardHowIWork } from './agents/standard-text.ts';
import { userMode } from './modes/mode-file.ts';

const keysIn = (folder: string) => readdirSync(folder).map((file) => basename(file, '.md'));

test('every template hires an agent with a shipped mode and whole instructions', async () => {
  const { agents, modes, paths, log } = await testServices();
  for (const key of keysIn(join(paths.resources, 'agents'))) {
    const template = agents.template(key)!;
    const agent = agents.create({ template: key, createdBy: 'human' });
    expect(template.description, key).not.toBe('');
    expect(modes.get(agent.mode).key, key).toBe(template.mode);
    expect(agents.instructions(agent.id).forOwnerAlone(), key).toMatch(/^## My role\n.+## What I have here\n/s);
    expect(agents.instructions(agent.id).forOwnerAlone(), key).toContain(template.instructions);
  }
  expect(log.problems()).toEqual([]);
});

test("every shipped mode would pass as a company's own, so each can be copied and changed", async () => {
  const { modes, paths } = await testServices();
  const folder = join(paths.resources, 'modes');
  for (const key of keysIn(folder)) {
    expect(modes.get(key)).toEqual({
      ...userMode(key, readFileSync(join(folder, `${key}.md`), 'utf8')),
      source: 'builtin',
    });
  }
});

test('each skill that the runtime names to agents is there', async () => {
  const { skills } = await testServices();
  const isSource = (file: string) => file.endsWith('.ts') && !file.endsWith('.test.ts');
  const sources = readdirSync('runtime', { recursive: true, encoding: 'utf8' }).filter(isSource);
  const name = '([a-z]+(?:-[a-z]+)+)';
  const named = sources.flatMap((file) => [
    ...readFileSync(join('runtime', file), 'utf8').matchAll(RegExp(`\\bskill ${name}|(?<!-)\\b${name} skill\\b`, 'g')),
  ]);
  const names = new Set(named.map(([, after, before]) => after ?? before ?? ''));
  expect(names.size).toBeGreaterThan(5);
  expect([...names].filter((skill) => !skills.get(skill))).toEqual([]);
});

test('the standard speaks of leading only to leads, and of one security mode', async () => {
  const { promptTexts } = await testServices();
  const lead = standardHowIWork(promptTexts, 'manager', { user_name: 'Ada' }, 'secure');
  const worker = standardHowIWork(promptTexts, 'worker', { user_name: 'Ada' });
  expect(lead).toMatch(/^# How I work\n\nI work for Ada,.+approval from Ada.+I lead/s);
  expect(worker).toContain('trusted to act');
  expect(worker).not.toMatch(/I lead|approval from|\{\{|<!--|## My role/);
});

test('a template may list its skills in either form, and needs a name and a plain key', () => {
  const text = (header: string) => `\uFEFF---\r\n${header}\r\n---\r\nBody\r\n`;
  expect(
    parseAgentTemplate('a', text('# c\r\nname: "A: b"\r\nskills:\r\n  - x\r\n  - \'y\'\r\nspaceKind: moon')),
  ).toEqual({
    key: 'a',
    name: 'A: b',
    role: 'A: b',
    description: '',
    mode: 'general',
    skills: ['x', 'y'],
    instructions: 'Body',
  });
  expect(parseAgentTemplate('a', text("name: A\nskills: [x, 'y', ]"))?.skills).toEqual(['x', 'y']);
  expect([parseAgentTemplate('a', text('role: A')), parseAgentTemplate('A', text('name: A'))]).toEqual([
    undefined,
    undefined,
  ]);
});
