import { rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '../../../machine/encodings.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { storeDescription } from './describe-text.ts';
import { homeSection } from './home-section.ts';

async function agentAtHome(files: Record<string, string>) {
  const services = await testServices();
  const home = tempFolder();
  for (const [path, text] of Object.entries(files)) writeFileAtomic(join(home, path), text);
  const agent = services.agents.create({ name: 'Ben', home, createdBy: 'human' });
  return { services, home, agent, section: () => homeSection(services, agent, undefined, true) };
}

test('short instruction files stand whole while there is room, the others as a line', async () => {
  const rules = [...'abcde'].map((name) => [`.cursor/rules/${name}.mdc`, name.repeat(1200)]);
  const long = `# Deploy\nRun the [checks](x) first. ${'More. '.repeat(300)}`;
  const { services, home, section } = await agentAtHome({
    'AGENTS.md': `Be\u200b brief.\r\n${'x'.repeat(1000)}`,
    'CLAUDE.md': long,
    'GEMINI.md': '---\ndescription: only a header\n---\n',
    ...Object.fromEntries(rules),
  });
  expect(section().match(/^(### |- )\S+/gm)).toEqual([
    '### AGENTS.md',
    '- CLAUDE.md',
    ...[...'abcd'].map((name) => `### .cursor/rules/${name}.mdc`),
    '- .cursor/rules/e.mdc',
  ]);
  expect(section()).toContain('### AGENTS.md\nBe brief.\nxxx');
  expect(section()).toContain(
    `Deploy: Run the checks first. (I read it ${join(home, 'CLAUDE.md')} before work it covers)`,
  );
  storeDescription(services, sha256Hex(long), 'I use this when I ship.');
  expect(section()).toContain('- CLAUDE.md – I use this when I ship. (');
});

test('what the person corrects in them holds from the next turn on', async () => {
  const { home, section } = await agentAtHome({ 'AGENTS.md': 'Write to the staging shop.' });
  expect(section()).toContain('staging shop');
  writeFileAtomic(join(home, 'AGENTS.md'), 'Write to nobody.');
  expect(section()).toContain('### AGENTS.md\nWrite to nobody.');
});

test('a link is followed inside the project, never out of it', async () => {
  const { services, home } = await agentAtHome({ 'docs/rules.md': '---\napplyTo: "**/*"\n---\nOurs.' });
  const key = join(tempFolder(), 'key.md');
  writeFileAtomic(key, 'private');
  symlinkSync(key, join(home, 'AGENTS.md'));
  symlinkSync(join(key, '..'), join(home, '.clinerules'));
  symlinkSync('docs/rules.md', join(home, 'CLAUDE.md'));
  expect(services.agentCore.homes.instructionsIn(home)).toMatchObject([
    { route: 'CLAUDE.md', text: 'Ours.', always: true },
  ]);
});

test('a home that vanishes stops serving within half a minute', async () => {
  const { services, home, agent, section } = await agentAtHome({});
  expect(services.agentCore.homes.usable(agent.id)).toBe(home);
  rmSync(home, { recursive: true });
  services.clock.advance(30_000);
  expect([services.agentCore.homes.usable(agent.id), section()]).toEqual([
    undefined,
    `## Home project\n${home} – not usable now: This folder does not exist on this PC. Turns start in the workspace.`,
  ]);
});

test('an engine without file tools of its own is told to use ours', async () => {
  const { services, agent } = await agentAtHome({ 'AGENTS.md': 'x'.repeat(1501) });
  expect(homeSection(services, agent, agent.mode, false)).toMatch(
    /by absolute path \(read-only\)\.\n.+\(files\.read /s,
  );
});
