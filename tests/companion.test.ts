import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ModelRequest, WireName } from '../fakes/model-server/model-request.ts';
import { gate, type Reply } from '../fakes/model-server/steps.ts';
import { colleagueToken } from './support/colleague.ts';
import { companionOn, keepTea, playLooks, pointAtTea, teaPointer } from './support/play-companion.ts';
import { launchRuntime } from './support/runtime.ts';
import { talkToModel } from './support/talk-to-model.ts';
import { tempFolder } from './support/temp-folder.ts';

const awayFromDefault = expect.objectContaining({ msg: 'helper calls left the helper default' });

async function withCompanion(wire?: WireName) {
  const company = await talkToModel(wire, { env: companionOn });
  return { ...company, ...playLooks(company.model) };
}

test('what is said in one chat is put before the agent in another, by one conversation that is booked', async () => {
  const { say, runsAre, runs, newChat, page, look, looks, others, agentId } = await withCompanion('responses');
  look(keepTea, pointAtTea);
  await say('By the way, I drink green tea only.');
  await runsAre('done');
  await say('Order drinks for my desk.', { conversationId: await newChat('Office') });
  await runsAre('done', 'done');

  const [first, second] = looks();
  expect(second?.system).toBe(first?.system);
  const newLine = second?.input.split('I answered:').at(-1);
  expect(newLine).toMatch(/Order drinks.*written: #\d+ Green tea/s);
  expect(newLine).not.toContain('By the way');
  expect(others().at(-1)?.news).toMatch(teaPointer);
  expect((await runs()).at(-1)?.effort).toBe('high');
  const booked = (await page.call('spend.list')).filter(({ ref }) => ref === 'subconscious');
  expect(booked).toMatchObject([{ agentId }, { agentId }]);
});

test('a companion that is wrong, dead or slow fails no turn, and its late pointer shows one turn later', async () => {
  const { say, runsAre, look, looks, others, page } = await withCompanion();
  const late = gate();
  look(keepTea, (request) => [late, pointAtTea(request)], 'No JSON.', { status: 400 });
  await say('By the way, I drink green tea only.');
  await runsAre('done');
  await say('Order drinks for my desk.');
  await expect.poll(() => others().length, { timeout: 40_000 }).toBe(2);
  await runsAre('done', 'done');
  expect(others().at(-1)?.input).not.toContain('sencha');

  late.open();
  await expect
    .poll(async () => (await page.call('spend.list')).filter(({ ref }) => ref === 'subconscious'))
    .toHaveLength(2);
  await say('Is the order out?');
  await runsAre('done', 'done', 'done');
  expect(others().at(-1)?.news).toMatch(teaPointer);
  await expect.poll(looks).toHaveLength(3);
  await say('And the biscuits?');
  await runsAre('done', 'done', 'done', 'done');
}, 90_000);

test('the agent asks its companion, a hanging command is ended, and a finished task is verified', async () => {
  const { page, agentId, reply, others } = await withCompanion();
  const taskOf = async () => await page.call('tasks.get', { id });
  reply(
    { tool: 'tools.call', args: { name: 'subconscious', args: { ask: 'Which tea?' } } },
    JSON.stringify({ tool: 'done', args: '{"answer":"Sencha."}' }),
    { tool: 'shell.exec', args: { command: 'sleep 600', timeoutSeconds: 1 } },
    JSON.stringify({ choice: 'Abort', confidence: 0.9 }),
    () => ({ tool: 'tasks.update', args: { id, status: 'done', result: 'Sencha is ordered.' } }),
    ...Array(2).fill((request: ModelRequest) =>
      request.input.includes('Done when:') && !request.tools.length ? '{"met":true}' : 'Done.',
    ),
  );
  await page.call('settings.update', { security: { mode: 'trust' } });
  const { id } = await page.call('tasks.create', { title: 'Order tea', doneWhen: 'Tea is ordered', to: agentId });
  await expect.poll(async () => (await taskOf()).result?.verification).toBe('verified');
  const results = others().flatMap((request) => request.results.map(({ text }) => text));
  expect(results[0]).toContain('Sencha.\n\n(This answer used no tool');
  expect(results[1]).toContain('The decision model chose to abort.');
});

test('a look that the provider turns away leaves the only account to the turns', async () => {
  const { say, runsAre, look, runtime, page } = await withCompanion('messages');
  const faults: Reply[] = [{ status: 529 }, { status: 429 }, { status: 402 }, { cut: 'reset' }];
  const done: 'done'[] = [];
  for (const fault of faults) {
    look(fault);
    await say(`Order box ${done.push('done')} of paper.`);
    await runsAre(...done);
    await expect.poll(() => runtime.log().filter(({ data }) => data?.outcome === 'failed')).toHaveLength(done.length);
    expect(await page.call('accounts.list')).toMatchObject([{ state: 'ok' }]);
  }
});

test('a line that comes during a look joins the turn, and Stop ends the look', async () => {
  const { say, runsAre, look, looks, others, page, chatId, runtime } = await withCompanion();
  const slow = gate();
  look([slow, '{}'], { hang: true });
  await say('Order drinks for my desk.');
  await expect.poll(looks).toHaveLength(1);
  await say('And biscuits too.');
  slow.open();
  await runsAre('done');
  expect(others()[0]?.news).toMatch(/Order drinks.*And biscuits/s);

  await say('Cancel the whole order.');
  await expect.poll(looks).toHaveLength(2);
  expect(looks()[1]?.input).toContain('Cancel the whole order.');
  await page.call('messages.stop', { conversationId: chatId });
  await looks()[1]?.closed;
  await runsAre('done', 'interrupted');
  expect([others().length, runtime.problems()]).toEqual([1, [awayFromDefault]]);
});

test('the app stops in good order during a look, and the line is answered after the next start', async () => {
  const { say, look, looks, others, runtime } = await withCompanion();
  look({ hang: true });
  await say('Order drinks for my desk.');
  await expect.poll(looks).toHaveLength(1);
  expect([await runtime.stop(), runtime.problems()]).toEqual([0, [awayFromDefault]]);
  await launchRuntime({ data: runtime.data, fake: false, env: companionOn });
  await expect.poll(() => others()[0]?.news).toContain('Order drinks');
});

test('later looks repeat neither a value that has become a secret nor a note that was forgotten', async () => {
  const { say, runsAre, look, looks, page } = await withCompanion();
  const value = 'Zq81xv-Lm40pw-Rt77ke';
  look(keepTea);
  await say(`I drink green tea only, and the router takes ${value}`);
  await runsAre('done');
  await page.call('secrets.save', { id: 'router', label: 'Router', kind: 'password', value });
  await say('Which tea do I drink?');
  await runsAre('done', 'done');
  expect(looks()[1]?.raw).toContain('The person drinks green tea');
  expect(looks()[1]?.raw).not.toContain(value);

  await page.call('knowledge.forget', { id: 'company:green-tea.md', confirm: true });
  await say('Which tea was it again?');
  await runsAre('done', 'done', 'done');
  expect(looks()[2]?.raw).not.toContain('The person drinks green tea');
});

test('work for the team goes to the agent that the decision names', async () => {
  const { page, reply } = await withCompanion();
  const { id: assigneeId } = await page.call('agents.create', { name: 'Quentin' });
  reply(({ raw }) =>
    JSON.stringify({ choice: /"(Quentin[^"\\]*)/.exec(raw)?.[1], confidence: 0.9, reason: 'He buys.' }),
  );
  const { id } = await page.call('tasks.create', { title: 'Order tea', to: 'team' });
  await expect.poll(() => page.call('tasks.get', { id })).toMatchObject({ assigneeId });
});

test('asking the companion is no way around the gate', async () => {
  const { say, runsAre, page, reply, others, runtime } = await withCompanion();
  const paths = [join(tempFolder(), 'diary.txt'), join(runtime.data, 'workspace', 'plan.txt')] as const;
  writeFileSync(paths[0], 'heron hidden');
  writeFileSync(paths[1], 'heron open');
  await page.call('settings.update', { security: { mode: 'secure' } });
  reply(
    { tool: 'tools.call', args: { name: 'subconscious', args: { ask: 'What of the heron?' } } },
    JSON.stringify({ tool: 'vector.embed', args: { paths } }),
    JSON.stringify({ tool: 'vector.search', args: { query: 'heron', in: paths } }),
    JSON.stringify({ tool: 'done', args: { show: ['h1', 'h2'] } }),
  );
  await say('Ask about the heron.');
  await runsAre('done');
  expect(others().at(-1)?.results[0]?.text).toContain('heron open');
  expect(others().filter(({ raw }) => raw.includes('heron hidden'))).toEqual([]);
});

test('two facts that sound alike both stay, what speaks against a pinned one is told, and a colleague in a group is heard', async () => {
  const { say, runsAre, look, looks, reply, others, page, runtime, agentId } = await withCompanion();
  const fact = (title: string, text: string) => ({ folder: 'company', title, text });
  const keeps = (note: ReturnType<typeof fact>) => (request: ModelRequest) => {
    const from = Number(
      [...request.input.matchAll(/\[(\d+)\] ([^\n]*)/g)].findLast(([, , line]) => line?.includes(note.text))?.[1],
    );
    return JSON.stringify({ keep: [{ n: 0, from: [from], kind: 'fact', instead: '', ...note }] });
  };
  const syrup = [
    fact('Syrup for Ida', 'Ida takes 5 ml of the cough syrup every evening.'),
    fact('Syrup for Max', 'Max takes 10 ml of the cough syrup every evening.'),
  ];
  const swimming = [
    fact('Swimming of Ida', 'Ida swims on Tuesdays at 16:00 in the city baths.'),
    fact('Swimming of Max', 'Max swims on Tuesdays at 17:00 in the city baths.'),
  ];
  const office = fact('Office address', 'The office is at Dock Street 1.');
  const write = (args: object) => ({ tool: 'memory.write', args: { ...args, description: 'For later' } });
  reply(...swimming.map(write), write({ ...office, pinned: true }), 'Noted.');
  await say('Both children swim on Tuesdays, and the office is at Dock Street 1.');
  await runsAre('done');

  const moved = fact('Office address', 'The office is at Pier 9.');
  const told = [...syrup, moved];
  look(...told.map(keeps));
  for (const [at, { text }] of told.entries()) {
    await say(text);
    await runsAre('done', ...told.slice(0, at + 1).map(() => 'done' as const));
  }
  expect(others().at(-1)?.news).toMatch(
    /The office is at Pier 9\. – company\/pinned\/office-address\.md does not say so/,
  );

  const { id: ann } = await page.call('people.save', { name: 'Ann', scopes: { spaces: 'all' } });
  const { id: group } = await page.call('chats.create', { title: 'House', agentIds: [agentId], people: [ann] });
  const member = await runtime.connect({ token: colleagueToken(runtime, ann) });
  const annsWords = fact('House in Graz', 'Our house in Graz has a blue door.');
  look(keeps(annsWords));
  await member.call('messages.send', { conversationId: group, body: annsWords.text });
  const notes = async () => (await page.call('knowledge.list', {})).items.map(({ body }) => body).sort();
  await expect.poll(notes).toEqual([...syrup, ...swimming, office, moved, annsWords].map(({ text }) => text).sort());
  expect(looks().at(-1)?.raw).not.toMatch(/syrup|Dock Street/);
});
