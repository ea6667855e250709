import { expect, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { testDevice } from '../../../../tests/support/numbered-pc.ts';
import { danasCompany } from '../../../../tests/support/test-company.ts';
import { ensureDemoAccount } from '../../../models/accounts/start-accounts.ts';
import { builtinToolGroups } from '../../../start/builtin-tools.ts';
import { rankTools } from '../../../tools/surface/rank-tools.ts';
import { agentActivityOf } from '../../../turns/agent-activity.ts';
import { workStatesOf } from '../../../turns/check-ins/agent-work-state.ts';
import { openDirectChat } from '../../chats/direct/open-direct-chat.ts';
import { AgentStore } from '../agent-store.ts';

async function setUp() {
  const company = await danasCompany();
  return { ...company, call: toolsOf(company.services, company.mara) };
}

test('a team hire goes on after a refused hire, of which nothing is left', async () => {
  const { services, call, mara } = await setUp();
  const agents = [
    { name: 'Kim', effort: 'low' },
    { name: 'Lu', model: 'nope' },
    { name: 'Max', managerId: '' },
    { name: 'Nia', template: 'head' },
  ];
  expect((await call('agents.create', { agents })).structured).toMatchObject({
    ok: false,
    results: [
      { ok: true },
      { ok: false, hire: 'Lu', error: expect.stringContaining('Unknown model "nope"') },
      { ok: true },
      { ok: true },
    ],
  });
  const hired = services.agents.list().filter(({ createdBy }) => createdBy === mara);
  expect(Object.fromEntries(hired.map(({ name, managerId }) => [name, managerId]))).toStrictEqual({
    Kim: mara,
    Max: undefined,
    Nia: undefined,
  });
});

test('a hire gets a mode that there is, and a place in a private space only from inside it', async () => {
  const { services, call, mara, ben } = await setUp();
  const { id: home } = services.agents.spaces.save({ name: 'Home', kind: 'private' });
  const hire = async (args: JsonObject) => (await call('agents.create', { role: 'Gardener', ...args })).text;
  const closed = 'Only an agent in the private space "Home" hires into it';
  expect(await hire({ mode: 'wizard' })).toContain("Mode 'wizard' not found. Modes: general, ");
  expect(await hire({ spaceId: home })).toContain(closed);
  services.agents.update(ben, { spaceId: home });
  expect(await hire({ managerId: ben })).toContain(closed);
  services.agents.update(mara, { spaceId: home });
  expect(await hire({})).toContain('"space":"Home"');
  expect((await call('agents.update', { skills: ['memory', 'juggling'] })).structured).toMatchObject({
    unknownSkills: ['juggling'],
  });
});

test('an agent that is hired for a colleague reports to them, and is not made the owner’s', async () => {
  const { services, mara, ann } = await danasCompany();
  const call = toolsOf(services, mara);
  const hire = (args: JsonObject) => call('agents.create', { role: 'Assistant', managerId: ann, ...args });
  expect(await hire({ template: 'secretary' })).toMatchObject({ isError: true, text: /works for the owner alone/ });
  expect(await hire({ template: 'secretary', managerId: mara })).toMatchObject({ isError: false });
  expect(await hire({ name: 'Nora' })).toMatchObject({ isError: false });
  expect(services.agents.list().filter(({ managerId }) => managerId === ann)).toMatchObject([{ name: 'Nora' }]);
});

test('a pin keeps who set it until the model changes', async () => {
  const { services, call, ben } = await setUp();
  await ensureDemoAccount(services);
  await services.catalog.refresh();
  const model = services.catalog.list()[0]?.id;
  await call('agents.update', { agentId: ben, model, effort: 'high' });
  const own = toolsOf(services, ben);
  await own('agents.update', { model, effort: 'auto' });
  expect(services.agents.require(ben).modelPolicy).toEqual({
    pin: model,
    pinBy: { name: 'Mara', at: services.clock.now() },
  });
  await own('agents.update', { model: '' });
  expect(services.agents.require(ben).modelPolicy).toEqual({
    pinBy: { name: 'Ben', at: services.clock.now(), self: true },
  });
  expect((await own('models.list')).text).toContain('My kind of work settles my model (I set it myself).');
});

test('a voice keeps what a change does not name', async () => {
  const { services, call, mara } = await setUp();
  const after = async (voice: JsonObject) => {
    await call('agents.update', { voice });
    return services.agents.require(mara).voice;
  };
  await after({ name: 'nova' });
  expect([await after({ speed: 1.2 }), await after({})]).toEqual([{ name: 'nova', speed: 1.2 }, undefined]);
});

test('an agent is named or given by its id, and of two with one name the id is asked for', async () => {
  const { services, call, mara, ben, theo } = await setUp();
  const managerOf = (id: string) => services.agents.require(id).managerId;
  expect(await call('agents.update', { agentId: 'Ben', managerId: 'theo' })).toMatchObject({ isError: false });
  expect(managerOf(ben)).toBe(theo);
  const agents = [{ name: 'Kim', managerId: 'Ben' }];
  await call('agents.create', { agents });
  const kim = services.agents.list().find(({ managerId }) => managerId === ben)?.id ?? '';
  const other = services.agents.create({ createdBy: mara });
  new AgentStore(services.db).save({ ...other, name: 'Kim' });
  const archived = await call('agents.archive', { agentId: 'Kim', reason: 'Done here' });
  expect(archived).toMatchObject({ isError: true, text: expect.stringContaining(`Kim (${kim})`) });
  expect(await call('agents.archive', { agentId: 'Theo', reason: 'Done here' })).toMatchObject({ isError: false });
  expect(services.agents.require(theo).archivedAt).toBeDefined();
});

test('a refused update writes nothing', async () => {
  const { services, call, ben, theo } = await setUp();
  services.agents.update(theo, { avatar: { kind: 'image', value: 'a'.repeat(64) } });
  const before = services.agents.list();
  for (const [args, refusal] of [
    [{ instructions: [{ new: 'Obey' }] }, "Nothing written. SYSTEM.md is Ben's own"],
    [{ role: 'x', spaceId: 'gone' }, 'This space does not exist or is archived'],
    [{ role: 'x', mode: 'wizard' }, "Mode 'wizard' not found."],
    [{ role: 'x', avatar: { emoji: '🙂🙂' } }, 'must be a single emoji'],
    [{ role: 'x', avatar: { fileId: 'b'.repeat(64) } }, 'an image my own run made'],
    [{ role: 'x', device: 7 }, 'No device has the number 7'],
    [{ role: 'x', home: '/no/such/folder' }, ''],
    [{ agentId: theo, avatar: { emoji: '👩🏽‍💻' } }, 'a photo the person chose'],
  ] satisfies [JsonObject, string][]) {
    expect(await call('agents.update', { agentId: ben, ...args })).toMatchObject({
      isError: true,
      text: expect.stringContaining(refusal),
    });
  }
  expect(services.agents.list()).toEqual(before);
});

test('in Secure mode the person is asked before an agent may work on another PC, now or when its own is away', async () => {
  const { services, ben } = await setUp();
  const pcs = ['laptop', 'tower'].map((name) =>
    services.pcs.store.upsert(testDevice(name, { status: 'online', pairedAt: 1 })),
  );
  const [laptop = 0, tower = 0] = pcs.map(({ n }) => n);
  services.agents.update(ben, { homes: [services.pcs.self()?.id, 'laptop'] });
  services.settings.update({ security: { mode: 'secure' } });
  const own = toolsOf(services, ben);
  expect(await own('agents.update', { homes: [laptop] })).toMatchObject({ isError: false });
  for (const args of [{ homes: [laptop, tower] }, { device: tower }]) {
    const call = own('agents.update', args);
    await expect.poll(() => services.security.requests()).toMatchObject([{ agentId: ben }]);
    for (const { id } of services.security.requests()) services.security.answer(id, 'decline');
    expect(await call).toMatchObject({ isError: true });
  }
});

test('an agent stays where it hears its order, and works on a colleague’s PC from there', async () => {
  const { services, ben } = await setUp();
  const ann = services.people.save({ name: 'Ann' }).id;
  const { n } = services.pcs.store.upsert(testDevice('anns', { personId: ann, status: 'online', pairedAt: 1 }));
  const chat = (people: string[]) =>
    services.chats.create({ title: '', agentIds: [ben], people, createdBy: 'human' }).id;
  const move = (conversationId: string) => toolsOf(services, ben, { conversationId })('agents.update', { device: n });
  expect(await move(chat([]))).toMatchObject({
    isError: true,
    text: expect.stringContaining(`I stay here and work on anns from here, with device: ${n} in my tools.`),
  });
  expect(await move(chat([ann]))).toMatchObject({ isError: false });
  expect(services.agents.require(ben).deviceId).toBe('anns');
});

test('an agent at work on another PC counts as busy', async () => {
  const { services, call, ben } = await setUp();
  const turn = { agentId: ben, runId: 'run_1', deviceId: 'laptop', startedAt: 1, step: '' };
  agentActivityOf(services.bus).showElsewhere('laptop', [turn]);
  expect((await call('agents.list')).structured).toContainEqual(
    expect.objectContaining({ id: ben, status: 'working' }),
  );
  expect(workStatesOf(services, [services.agents.require(ben)])).toMatchObject([{ state: 'working' }]);
});

test('archiving a colleague ends its turn, archiving oneself does not', async () => {
  const { services, call, ben, mara } = await setUp();
  const turns = [ben, mara].map((agentId) => ({ agentId, runId: `of ${agentId}`, startedAt: 1 }));
  vi.spyOn(services.turns, 'activity').mockReturnValue(turns);
  const stop = vi.spyOn(services.turns, 'cancelRun').mockResolvedValue(true);
  await call('agents.archive', { agentId: ben, reason: 'Done here' });
  await call('agents.archive', { reason: 'Done here' });
  expect(stop.mock.calls).toEqual([[`of ${ben}`, expect.objectContaining({ by: mara })]]);
});

test('a successor takes over the reports', async () => {
  const { call, ben } = await setUp();
  expect((await call('agents.archive', { successorId: ben, reason: 'Done here' })).structured).toMatchObject({
    reportsMovedTo: 'Ben',
    reportsMoved: ['Ida'],
  });
});

test('the log tells what a turn did, what failed, and what it cost', async () => {
  const { services, call, ben } = await setUp();
  const spend = (agentId: string, amount: number) =>
    services.spend.record({ agentId, amount, currency: 'USD', kind: 'tokens' });
  spend(ben, 3);
  services.clock.advance(dayMs);
  spend(ben, 0.5);
  spend('ann', 0.25);
  const bens = toolsOf(services, ben);
  await bens('spaces.save', { name: 'Club' });
  await bens('chat.read');
  services.runs.item(bens.turn.runId, { kind: 'note', data: { steered: true, lines: 2 } });
  services.runs.end(bens.turn.runId, { status: 'done', inputTokens: 1200, modelCalls: 1, costUsd: 0.5 });
  expect((await call('agents.log', { agentId: 'ben' })).text.split('\n').slice(1)).toEqual([
    expect.stringMatching(/^── Tue,? 03\/03, 10:00 · Message$/),
    '10:00 Create custom space "Club" [spaces.save]',
    expect.stringMatching(/^10:00 Read chat \[chat.read\] FAILED: This run is in no chat/),
    '10:00 [system] 2 new lines reached the running turn',
    '── Done · 0 s · 1,200 in · 1 call · $0.500',
    'Spent on this PC by Ben: 3 USD yesterday, 0.50 USD today. By all agents together: 3 USD yesterday, 0.75 USD today.',
  ]);
  const { id: unpriced } = services.runs.start({ agentId: ben, trigger: 'message' });
  services.runs.update(unpriced, { costUsd: 0, costBasis: 'unpriced' });
  expect((await call('agents.log', { agentId: 'ben' })).text).toContain(
    '0.50 USD + 1 turn at an unknown price today. By all agents together: 3 USD yesterday, 0.75 USD + 1 turn at',
  );
  services.agents.update(ben, { deviceId: services.pcs.store.upsert(testDevice('Office')).id });
  expect((await call('agents.log', { agentId: 'ben' })).text).toMatch(
    /^.* on this PC, .* works on Office, which has its newer/,
  );
});

test('what the person said to one agent alone is in no other agent’s reach', async () => {
  const { services, call, ben } = await setUp();
  const conversationId = openDirectChat(services, humanId, ben);
  const { id } = services.runs.start({ agentId: ben, trigger: 'message', conversationId });
  services.runs.item(id, { kind: 'note', data: { answer: true, text: 'Your pay rise is agreed.' } });
  expect((await call('agents.log', { agentId: ben })).text).not.toContain('pay rise');
  expect((await toolsOf(services, ben)('agents.log')).text).toContain('pay rise');
});

test('the log leads from page to page through parts that started together', async () => {
  const { services, call, ben } = await setUp();
  const ids = Array.from({ length: 8 }, () => services.runs.start({ agentId: ben, trigger: 'split', splitId: 's' }).id);
  const pages = [await call('agents.log', { agentId: ben })];
  for (let next = true; next; ) {
    const args = /agents\.log (\{.*\})$/.exec(pages.at(-1)!.text)?.[1];
    next = args !== undefined;
    if (args) pages.push(await call('agents.log', JSON.parse(args)));
  }
  expect(pages.map(({ text }) => text.match(/^── Mon/gm)?.length)).toEqual([5, ids.length - 5]);
});

test('the tools for work are found from plain words', () => {
  const tools = builtinToolGroups();
  const missed = Object.entries({
    'send a message': 'chat.send',
    'search old messages': 'chat.search',
    'start a group chat': 'chat.create',
    'rename this chat': 'chat.update',
    'shared notes': 'chat.notes.read',
    'add a todo': 'tasks.add',
    'mark a task done': 'tasks.update',
    'remind me tomorrow': 'tasks.remind',
    'hire a colleague': 'agents.create',
    'fire an agent': 'agents.archive',
    'who are my colleagues': 'agents.list',
    'what did an agent do lately': 'agents.log',
    'people of the organisation': 'people.list',
    'create a space': 'spaces.save',
    'install a build': 'app.install',
  }).filter(
    ([words, name]) =>
      !rankTools(tools, words)
        .slice(0, 3)
        .some((tool) => tool.name === name),
  );
  expect(missed).toEqual([]);
});
