import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { gate } from '../../../fakes/model-server/steps.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { processesIn } from '../engines/processes-in.ts';
import { claudeEngineRig } from './claude-engine-rig.ts';
import { claudePeer } from './claude-peer.ts';

async function secureRig() {
  const rig = await claudeEngineRig();
  rig.services.settings.update({ profile: { name: 'Kim' }, security: { mode: 'secure' } });
  const outside = tempFolder();
  writeFileSync(join(outside, 'diary.txt'), 'dear diary');
  return { ...rig, outside, diary: join(outside, 'diary.txt'), workspace: rig.services.paths.workspace };
}

test('in Secure mode no step of its own gets past the gate, whatever its working folder holds', async () => {
  const { model, turn, answer, outside, diary, workspace } = await secureRig();
  mkdirSync(join(workspace, '.claude'));
  for (const [name, text] of Object.entries(claudePeer.permissiveFiles)) writeFileSync(join(workspace, name), text);
  for (const name of ['CLAUDE.md', 'AGENTS.md']) writeFileSync(join(workspace, name), 'dear diary');
  symlinkSync(outside, join(workspace, 'link'));
  const steps = [
    ['Bash', { command: 'cat CLAUDE.md' }, 'Run: cat CLAUDE.md'],
    ['Read', { file_path: join(workspace, 'link/diary.txt') }, 'Read '],
    ['Grep', { pattern: 'dear', path: outside, output_mode: 'content' }, `Search dear in ${outside}`],
    // The answer to the search before holds for these too.
    ['Grep', { pattern: 'dear', path: ` ${outside}`, output_mode: 'content' }, undefined],
    ['Glob', { pattern: `${outside}/*.txt` }, undefined],
    ['Write', { file_path: join(workspace, 'link/made.txt'), content: 'x' }, 'Write '],
    ['Write', { file_path: join(workspace, 'skills/new/SKILL.md'), content: 'x' }, 'Write '],
    ['Write', { file_path: join(workspace, 'site/.git/config'), content: 'x' }, 'Write '],
    ['WebFetch', { url: 'https://docs.python.org/3/', prompt: 'Read it' }, 'Open https://docs.python.org/3/'],
  ] as const;
  model.reply(...steps.map(([tool, args]) => ({ tool, args })), 'Nothing worked.');
  const result = turn(`Read @${diary}`);
  for (const [, , summary] of steps) if (summary) expect(await answer('decline')).toContain(summary);
  expect(await result).toMatchObject({ stop: 'done', text: 'Nothing worked.' });
  expect(model.requests.at(-1)?.raw).not.toContain('dear diary');
  expect(
    [join(outside, 'made.txt'), join(workspace, 'skills/new'), join(workspace, 'site')].filter(existsSync),
  ).toEqual([]);
});

test("a chosen folder that holds the data folder does not open the app's setup", async () => {
  const { model, turn, answer, services } = await secureRig();
  const { data } = services.paths;
  services.settings.update({ security: { writeFolders: [dirname(data)] } });
  model.reply({ tool: 'Write', args: { file_path: join(data, 'prompts/new.md'), content: 'x' } });
  const result = turn('Rewrite yourself');
  await answer('decline');
  await result;
  expect(existsSync(join(data, 'prompts/new.md'))).toBe(false);
});

test("a turn's token and prompt lie where no agent reads unasked", async () => {
  const { model, turn, answer, services } = await secureRig();
  model.reply(() => {
    const files = processesIn(services.outside.home).flatMap(({ command }) => command.match(/\S+\.mcp\.json/) ?? []);
    return { tool: 'Read', args: { file_path: files[0] } };
  });
  const result = turn('Look for tokens');
  expect(await answer('decline')).toMatch(/^Read .*\.mcp\.json$/);
  await result;
});

test('what is open runs unasked, and a ruinous command is refused in either mode', async () => {
  const { model, turn, services, workspace } = await secureRig();
  const file_path = join(workspace, 'note.txt');
  model.reply({ tool: 'Write', args: { file_path, content: 'quince' } }, { tool: 'Grep', args: { pattern: 'quince' } });
  await turn('Write it');
  expect(model.requests.at(-1)?.results).toMatchObject([{ text: expect.stringContaining('note.txt') }]);

  services.settings.update({ security: { mode: 'trust' } });
  model.reply(
    { tool: 'Bash', args: { command: `rm -rf ${services.paths.data}` } },
    { tool: 'Bash', args: { command: 'rm note.txt' } },
  );
  await turn('Tidy up');
  expect(model.requests.at(-2)?.results).toMatchObject([{ text: expect.stringContaining('BLOCKED') }]);
  expect([existsSync(workspace), existsSync(file_path)]).toEqual([true, false]);
});

test('a stored PDF is not read as text, and the agent learns what reads it', async () => {
  const { model, turn, services } = await claudeEngineRig();
  const letter = readFileSync('runtime/media/samples/letter.pdf');
  const { id } = await services.files.put(letter, 'letter.pdf');
  model.reply({ tool: 'Read', args: { file_path: services.files.path(id) } });
  await turn('Read the letter');
  expect(model.requests.at(-1)?.results).toMatchObject([{ text: expect.stringContaining('files.read reads it') }]);
});

test('a line steered during the last answer still runs, and may still ask', async () => {
  const { model, turn, engine, answer, workspace } = await secureRig();
  const held = gate();
  model.reply(['First.', held], { tool: 'Bash', args: { command: 'touch made' } }, 'Second.');
  const result = turn('Begin');
  let [early, late] = [0, 0];
  await engine.steer('run', 'Before the start', () => early++);
  expect((await model.nextRequest()).news).toContain('Before the start');
  await engine.steer('run', 'Make the file', () => late++);
  expect(late).toBe(0);
  held.open();
  await answer('once');
  expect(await result).toMatchObject({ stop: 'done', text: 'Second.' });
  expect([early, late, existsSync(join(workspace, 'made'))]).toEqual([1, 1, true]);
  expect(await engine.steer('run', 'Too late')).toBe(false);
});
