import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { companyWithModels } from '../../models/helper-calls/helper-calls.test-support.ts';
import { folderFor } from '../../storage/memory-paths.ts';
import { rememberingCompany } from '../memory.test-support.ts';
import { keepThoughts } from '../thoughts.ts';
import { storedSource } from '../words/said-by.ts';
import type { KnowledgeCandidate } from './candidate.ts';
import { searchCatalog } from './catalog/search-catalog.ts';
import { mergeCandidates } from './knowledge-finder.ts';
import { wantsPublicSkills } from './library/wants-public-skills.ts';
import { fitOf, planQuery } from './query-plan.ts';
import { splitPages } from './split-pages.ts';
import { subconsciousSearch } from './subconscious-search.ts';

const candidate = (id: string, score: number, more: Partial<KnowledgeCandidate> = {}): KnowledgeCandidate => ({
  id,
  score,
  kind: 'note',
  authority: 'hint',
  title: id,
  route: '',
  version: '',
  why: id,
  origin: '',
  ...more,
});

test('within a step of 0.05 authority and then the words held come first, and an id is listed once with all its reasons', () => {
  const merged = mergeCandidates([
    candidate('a', 0.62),
    candidate('a child', 0.5, { words: 1 }),
    candidate('the child asked for', 0.49, { words: 2 }),
    candidate('skill', 0.58, { authority: 'skill' }),
    candidate('b', 0.3, { why: 'first · both' }),
    candidate('b', 0.64, { why: 'both · second' }),
  ]);
  expect(merged.map(({ why }) => why)).toEqual([
    'both · second · first',
    'skill',
    'a',
    'the child asked for',
    'a child',
  ]);
});

test.each([
  ['order INV-2024-17', 0.5, false, { score: 0.7, words: 1, reasons: ['matches 1 of 2 words', 'exact ID'] }],
  ['bill', 0.1, true, { score: 0.6, words: 0, reasons: ['similar meaning'] }],
  ['see', 0.2, false, undefined],
])('the fit of a hit for "%s"', (query, base, byMeaning, fit) => {
  expect(fitOf(planQuery({ query }), 'see inv 2024 17', base, byMeaning)).toEqual(fit);
});

test.each([
  ['Miller', false],
  ['Write a newsletter', true],
  ['prüfen', true],
  ['garden tomato watering', true],
  ['garden tomato watering for Miller', false],
  ['quiet office plants', false],
])('whether "%s" wants public skills', (query, wants) => {
  expect(wantsPublicSkills(query, [candidate('office-plants', 1, { authority: 'skill' })])).toBe(wants);
});

test('a page ends before the line that overfills it, or before a heading once it is half full', () => {
  const text = ['a'.repeat(3000), '## Next', 'b'.repeat(5992), 'c'.repeat(7000)].join('\n');
  expect(splitPages(text).map(({ text, lines }) => [text.length, lines.from, lines.to])).toEqual([
    [3000, 1, 1],
    [6000, 2, 3],
    [6000, 4, 4],
    [1000, 4, 4],
  ]);
});

test("others' notes and thoughts take no place among the hits and do not open; a failing source costs only its own", async () => {
  const { services, mara, ben, chat, note, byHand, knowledge } = await rememberingCompany();
  const [ours, theirs] = [chat([mara]), chat([ben])];
  const hidden = [`agents/${ben}`, `chats/${theirs}`, `Agents/${ben}`].map((folder) =>
    note('Zebra', 'Zebra zebra', { folder }),
  );
  note('Zebra', 'Zebra, corrected', { folder: `agents/${ben}` });
  const context = { agent: services.agents.require(mara) };
  keepThoughts(services, context.agent, 'zebra zebra');
  const own = note('Zebra', 'A zebra, among many other words', { folder: `chats/${ours}` });
  vi.spyOn(services.skills, 'chainOf').mockImplementation(() => throwBadRequest('broken'));
  const { knowledgeFinder: finder } = services;
  const found = async (request = {}) =>
    (await finder.find(context, { query: 'zebra', ...request })).map(({ id }) => id);
  const secrets = vi.spyOn(services.secrets, 'list').mockImplementation(() => throwBadRequest('broken'));
  expect((await toolsOf(services, mara)('knowledge.find', { query: 'llama' })).text).toBe(
    'Nothing found. Not searched, since they cannot be read now: secrets.',
  );
  secrets.mockRestore();
  expect(await found({ folders: [''], limit: 1 })).toEqual([`note:${own}`]);
  expect(await found({ folders: [`agents/${ben}`, `chats/${theirs}`] })).toEqual([]);
  const oldVersion = knowledge.history(hidden[0]!)[0]!.id;
  for (const id of [...hidden, oldVersion, `company/../agents/${ben}/zebra.md`]) {
    await expect(finder.open(context, { id: `note:${id}` })).rejects.toThrow('does not exist');
  }

  byHand('zebra.md', '# Zebra\nAt the top.');
  byHand('animals/zebra.md', '# Zebra\nIn a topic.');
  expect((await found()).sort()).toEqual(['note:animals:zebra.md', `note:${own}`, 'note:zebra.md']);
  expect(await subconsciousSearch(services, { ...context, text: 'topic' })).toMatchObject([
    { head: '# Zebra In a topic.' },
  ]);
});

test('an old version leads to the current note', async () => {
  const { services, mara, note, knowledge } = await rememberingCompany();
  note('Prices', 'Ten');
  const id = note('Prices', 'Twelve');
  const opened = await services.knowledgeFinder.open(
    { agent: services.agents.require(mara) },
    { id: `ref:${knowledge.history(id)[0]?.id}` },
  );
  expect(opened).toMatchObject({
    text: expect.stringMatching(/\nTwelve$/),
    changed: expect.stringContaining(`version note:${id}`),
  });
});

test('a helper model describes six skills at a time, into their files, and a search finds them by that', async () => {
  const { services, connect } = await companyWithModels();
  const agent = services.agents.create({ name: 'Mara', createdBy: humanId });
  const fileOf = (n: number) => join(services.paths.workspace, `skills/s${n}/SKILL.md`);
  for (let n = 0; n < 7; n++) writeFileAtomic(fileOf(n), `---\nname: s${n}\ndescription: Step ${n}.\n---\nStep ${n}.`);
  services.skills.invalidate();
  const { server } = await connect('small', { free: true });
  server.respond = () => JSON.stringify({ description: 'I use this when I groom a zebra.' });
  const { catalog } = services.knowledgeFinder;
  const leader = vi.spyOn(services.pcs, 'leader').mockReturnValue('dev_other000');
  await catalog.syncDescriptions(agent.id);
  expect(server.requests).toEqual([]);
  leader.mockReturnValue(undefined);
  services.bus.emit('skills.changed', {});
  await Promise.all([catalog.syncDescriptions(agent.id), catalog.syncDescriptions(agent.id)]);
  await catalog.syncDescriptions(agent.id);
  expect(server.requests).toHaveLength(6);
  expect(readFileSync(fileOf(0), 'utf8')).toContain('description: "I use this when I groom a zebra."');
  expect(await searchCatalog(services, agent, 'zebra')).toHaveLength(6);
  services.bus.emit('skills.changed', {});
  await catalog.syncDescriptions(agent.id);
  expect(server.requests).toHaveLength(7);
});

test("an agent's own skills and its project are described no further away than it works", async () => {
  const { services, connect } = await companyWithModels();
  const { agents, skills, paths, router, knowledgeFinder } = services;
  await connect('small', { free: true });
  const home = tempFolder();
  const { id } = agents.create({ name: 'Mara', home, createdBy: humanId });
  agents.update(id, { modelPolicy: { pin: 'compatible:small' } });
  writeFileAtomic(join(home, 'AGENTS.md'), 'Dana has gout.');
  writeFileAtomic(join(paths.workspace, `agents/${id}/skills/gout/SKILL.md`), 'Ask Dana about her gout.');
  writeFileAtomic(join(paths.workspace, 'skills/boxes/SKILL.md'), 'Count the boxes.');
  skills.invalidate();
  const route = vi.spyOn(router, 'route');
  await knowledgeFinder.catalog.syncDescriptions(id);
  const asked = route.mock.calls.flatMap(([request]) => (request.text === 'describe' ? [request.nearby === true] : []));
  expect(asked.sort()).toEqual([false, true, true]);
});

test('an answer of no use, or one that was cut off, is not paid for a second time', async () => {
  const { services, connect } = await companyWithModels();
  const agent = services.agents.create({ name: 'Mara', createdBy: humanId });
  for (const name of ['a', 'b']) {
    const file = join(services.paths.workspace, `skills/${name}/SKILL.md`);
    writeFileAtomic(file, `---\nname: ${name}\ndescription: Step ${name}.\n---\nStep ${name}.`);
  }
  services.skills.invalidate();
  const { server } = await connect('small', { free: true });
  server.reply('{"description": "?"}', ['{"descr', { stop: 'length' }]);
  for (const _ of [1, 2]) {
    services.bus.emit('skills.changed', {});
    await services.knowledgeFinder.catalog.syncDescriptions(agent.id);
    expect(server.requests).toHaveLength(2);
  }
});

test('with an embedding model, a skill and a note are found by their meaning, and still no note of another', async () => {
  const { services, connect } = await companyWithModels();
  const { knowledge, knowledgeFinder, skills, vectors, settings, agents } = services;
  const agent = agents.create({ name: 'Mara', createdBy: humanId });
  settings.update({ routing: { embeddings: `${(await connect('small', { free: true })).id}:meanings` } });
  skills.save({ name: 'car', description: 'A car', body: 'Car, car.' });
  for (const folder of ['company', 'agents/other'].map((place) => folderFor(place, false)))
    knowledge.memoryWrite({ folder, title: 'Car', text: 'A car', source: storedSource('user'), validTo: 'never' });
  const find = () => knowledgeFinder.find({ agent }, { query: 'automobile', folders: [''], limit: 20 });
  await find();
  await vectors.settled();
  expect((await find()).filter(({ title }) => /^car$/i.test(title))).toMatchObject([
    { id: 'skill:car', why: 'similar meaning' },
    { id: 'note:company:car.md', why: expect.stringMatching(/^similar meaning · saved/) },
  ]);
});
