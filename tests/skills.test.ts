import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../common/json.ts';
import { skillArchive } from './support/skill-archive.ts';
import type { SitePage } from './support/stand-in-site.ts';
import { standInSite } from './support/stand-in-site.ts';
import { talkToModel } from './support/talk-to-model.ts';
import { tempFolder } from './support/temp-folder.ts';

const skill = (description: string) => `---\nname: pack\ndescription: ${description}\n---\nSteps.`;

/** The built runtime; `turn` has its first agent call tools, and gives the request that brings their results. */
async function company(env?: Record<string, string>) {
  const talking = await talkToModel('chat', { env });
  const { model, say, answers } = talking;
  const turn = async (tool: string, ...calls: JsonObject[]) => {
    const before = (await answers()).length;
    model.reply(...calls.map((args) => [{ tool: 'tools.call', args: { name: tool, args } }]), 'Done.');
    await say('Go on.');
    await expect.poll(answers).toHaveLength(before + 1);
    const { entries, system } = model.requests.at(-1)!;
    const results = entries.flatMap((entry) => (entry.role === 'result' ? entry.text : []));
    return { system, results: results.slice(-calls.length) };
  };
  return { ...talking, turn };
}

test("the person's edit of a skill is taken, or named as a problem and left as it is", async () => {
  const { runtime, page, agentId, turn } = await company();
  const main = join(runtime.data, 'agents', agentId, 'skills/pack/SKILL.md');
  const shared = join(runtime.data, 'workspace/skills/other-name/SKILL.md');
  for (const file of [main, shared]) mkdirSync(dirname(file), { recursive: true });
  const listed = async () => (await page.call('skills.list')).map(({ description }) => description);
  await page.subscribe('system');
  writeFileSync(main, skill('By hand'));
  await expect.poll(() => page.heard('skills.changed')).not.toEqual([]);
  writeFileSync(shared, '---\nname: ours\ndescription: For all\n---\nCount twice.');
  await expect.poll(listed).toEqual(expect.arrayContaining(['By hand', 'For all']));

  const { system, results } = await turn('knowledge.open', { id: 'ours' }, { id: 'writing-skills' });
  for (const line of ['- pack – By hand\n', '- ours – For all\n', 'knowledge.open opens one'])
    expect(system).toContain(line);
  expect(results).toEqual([expect.stringContaining('Count twice.'), expect.stringContaining('# Writing skills')]);

  const wrongEncoding = Buffer.from(skill('Größe'), 'latin1');
  writeFileSync(main, wrongEncoding);
  await expect.poll(listed).not.toContain('By hand');
  expect((await page.call('agents.core', { agentId })).skillProblems).toEqual([
    { folder: 'pack', problem: 'not-text' },
  ]);
  expect((await turn('skills.save', { name: 'pack', body: 'x', main: true })).results[0]).toContain(
    'Nothing was replaced.',
  );
  expect(readFileSync(main)).toEqual(wrongEncoding);
});

test('a skill that an agent saves stands in the prompt of its report, and of nobody else', async () => {
  const { page, model, agentId, turn } = await company();
  await turn('skills.save', { name: 'invoices', description: 'Sends the monthly invoices.', body: 'Steps.' });
  const promptOf = async (name: string, managerId?: string) => {
    const { id } = await page.call('agents.create', { name, managerId });
    const chat = await page.call('chats.create', { title: name, agentIds: [id] });
    await page.call('messages.send', { conversationId: chat.id, body: `Hello ${name}` });
    const sent = () => model.requests.find(({ news }) => news.includes(`Hello ${name}`))?.system;
    await expect.poll(sent).toBeDefined();
    return sent();
  };
  expect(await promptOf('Bruno', agentId)).toContain('- invoices – Sends the monthly invoices.');
  expect(await promptOf('Tilda')).not.toContain('- invoices');
});

test('an install writes nothing outside its folder or beyond its bounds', async () => {
  const zip = (files: Parameters<typeof skillArchive>[0]) => skillArchive({ 'SKILL.md': skill('Packs'), ...files });
  const endless: SitePage = (response) => {
    const more = () => void response.write('x'.repeat(16_384), (error) => error || setImmediate(more));
    more();
  };
  const refused: [page: SitePage, refusal: string][] = [
    [zip({ '../../../../escaped.md': 'x' }), 'unsafe file path'],
    [zip({ out: { text: '/tmp', mode: 0o120777 }, 'out/a.md': 'x' }), 'may not contain links'],
    [zip({ 'bomb.md': { text: 'x'.repeat(50_000_000), size: 10 } }), 'invalid size'],
    [endless, 'Download exceeds its size limit.'],
  ];
  const site = await standInSite(Object.fromEntries(refused.map(([page], n) => [`/a.example/${n}.zip`, page])));
  site.pages['/a.example/good.zip'] = zip({ 'notes.md': 'x', 'run.sh': 'x' });
  const { runtime, agentId, turn } = await company({ TAMSEL_SKILL_SITES: site.url });
  const install = async (...names: (string | number)[]) =>
    (await turn('skills.install', ...names.map((name) => ({ url: `https://a.example/${name}.zip` })))).results;
  const own = join(runtime.data, 'workspace/agents', agentId, 'skills');

  expect(await install(...refused.keys())).toEqual(refused.map(([, refusal]) => expect.stringContaining(refusal)));
  expect([existsSync(own), existsSync(join(runtime.data, 'workspace/escaped.md'))]).toEqual([false, false]);

  const elsewhere = tempFolder();
  mkdirSync(dirname(own), { recursive: true });
  symlinkSync(elsewhere, own);
  expect(await install('good')).toEqual([expect.stringContaining('The skill folder or a parent is a link.')]);
  expect(readdirSync(elsewhere)).toEqual([]);

  unlinkSync(own);
  await install('good');
  expect(readdirSync(join(own, 'pack')).sort()).toEqual(['SKILL.md', 'notes.md']);
});
