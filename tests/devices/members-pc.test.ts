import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { writeFiles } from '../support/folder-files.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { join as joinCompany } from './danas-company.ts';
import { ScriptedDevice } from './scripted-device.ts';
import { joinAs, ownPcs, pcsOfOneNetwork, twoPcs } from './two-pcs.ts';

const poll = { timeout: 30_000 };
const hourMs = 3_600_000;

/** The words between "xq" and "xq" in all bytes of the folder: the database and its log, caches, texts. */
function wordsIn({ data }: RuntimeProcess): string[] {
  const files = readdirSync(data, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const texts = files.map((file) => readFileSync(join(file.parentPath, file.name), 'latin1'));
  return [
    ...new Set(texts.flatMap((text) => [...text.matchAll(/xq([a-z]+?)xq/g)].map(([, word = '']) => word))),
  ].sort();
}

const say = (pc: RuntimeProcess, conversationId: string, body: string) =>
  pc.call('messages.send', { conversationId, body });
/** The one other PC, once it can be reached. */
async function linkedPc(pc: RuntimeProcess) {
  const other = async () => (await pc.call('devices.list')).find(({ self }) => !self)!;
  await expect.poll(async () => (await other()).status, poll).toBe('online');
  return other();
}

const linesIn = (pc: RuntimeProcess) =>
  pc.withData((db) => db.all('SELECT author_id, body FROM messages').map((row) => `${row.author_id}: ${row.body}`));

test('a member’s PC holds what its person may read and nothing else, whatever becomes of them', async () => {
  const [home, laptop, anns] = (await pcsOfOneNetwork(['Dana', 'Laptop', 'Ann'])) as [
    RuntimeProcess,
    RuntimeProcess,
    RuntimeProcess,
  ];
  await joinAs('owner', home, laptop, 'Laptop');
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: mara } = await home.call('agents.create', { name: 'Mara', instructions: 'xqorderxq' });
  await home.call('agents.create', { name: 'Sol', instructions: 'xqothersorderxq' });
  const create = (title: string, people: string[] = []) =>
    home.call('chats.create', { title, agentIds: [mara], people });
  const [{ id: shared }, { id: other }, { id: closed }] = [
    await create('xqsharedxq', [ann]),
    await create('Other', [ann]),
    await create('xqclosedxq'),
  ];
  /** All that was said before is where it belongs. */
  const rest = async (mark: string) => {
    await say(home, other, mark);
    await expect.poll(() => linesIn(anns), poll).toContain(`owner: ${mark}`);
    await sleep(1500);
  };

  const { id: direct } = await home.call('chats.direct', { memberId: mara });
  const memory = JSON.stringify({ title: 'xqnotetitlexq', text: 'xqnotexq', summary: 'xqsummaryxq' });
  for (const body of ['xqdirectxq', `[[tool:memory.write ${memory}]]`]) await say(home, direct, body);
  await say(laptop, (await laptop.call('chats.create', { title: 'xqlaptopxq', agentIds: [] })).id, 'xqlaptoplinexq');
  await home.call('notes.save', { conversationId: closed, text: 'xqchatnotesxq' });
  await home.call('ui.saveDraft', { conversationId: shared, text: 'xqdraftxq' });
  await home.call('tasks.create', { title: 'xqonlymexq', private: true, conversationId: shared });
  await home.call('tasks.create', { title: 'xqannstaskxq', to: ann });
  await home.call('secrets.save', { label: 'xqlabelxq', kind: 'password', value: 'xqvaluexq' });
  const startAt = Date.now() + hourMs;
  await home.call('calendar.add', { text: 'xqeventxq', startAt, endAt: startAt + hourMs, kind: 'event' });
  writeFiles(home.data, { 'memory/company/a.md': 'xqfilexq', 'prompts/a.md': 'xqpromptxq' });
  await say(home, shared, 'xqhelloxq');
  const tab = { id: 'file:/xqtabxq', panel: 'file', path: '/xqtabxq' };
  await home.call('tabs.set', { spaces: { global: { tabs: [tab] } } });

  const { id: diary } = await anns.call('chats.create', { title: 'xqdiaryxq', agentIds: [] });
  await say(anns, diary, 'xqquitxq');
  await rest('one');
  const hers = ['annstask', 'diary', 'hello', 'quit', 'shared'];
  expect(wordsIn(anns)).toEqual(hers);
  await say(anns, shared, 'xqannslinexq');
  const answers = (word: string) => linesIn(home).filter((line) => line.startsWith(mara) && line.includes(word));
  await expect.poll(() => answers('xqannslinexq'), poll).toHaveLength(1);

  // An agent works on her PC for a while, and tells its lines apart by who wrote them.
  const annsPc = (await home.call('devices.list')).find((pc) => pc.kind === 'pc' && pc.personId === ann)?.id;
  await home.call('agents.update', { id: mara, patch: { deviceId: annsPc } });
  await rest('two');
  await say(home, shared, 'xqtherexq');
  await expect.poll(() => answers('xqtherexq'), poll).toEqual([expect.stringContaining('Dana (colleague')]);
  await say(home, direct, 'xqmeanwhilexq');
  await rest('three');
  hers.push('annsline', 'there', 'order');
  expect(wordsIn(anns)).toEqual(hers.toSorted());
  await home.call('agents.update', { id: mara, patch: { deviceId: null } });
  await expect.poll(() => answers('xqmeanwhilexq'), poll).toHaveLength(1);
  await say(home, shared, 'xqbackxq');
  await expect.poll(() => answers('xqbackxq'), poll).toHaveLength(1);
  // It may read over what was said there, but answers that no second time.
  expect(answers('xqtherexq').filter((line) => !line.includes('xqbackxq'))).toHaveLength(1);

  await rest('back');
  await home.call('chats.members', { id: shared, remove: [ann] });
  await say(home, shared, 'xqwithoutherxq');
  await rest('four');
  hers.push('back');
  expect(wordsIn(anns)).toEqual(hers.toSorted());

  await home.call('people.revoke', { id: ann });
  await say(home, other, 'xqgonexq');
  await expect(say(anns, other, 'xqstillherexq')).rejects.toThrow('removed from the company');
  await sleep(3000);
  expect(wordsIn(anns)).toEqual(hers.toSorted());
  for (const pc of [home, laptop]) expect(wordsIn(pc).filter((word) => ['diary', 'quit'].includes(word))).toEqual([]);
}, 240_000);

test('a member changes the company’s records from their own PC as far as they may, and leaves it by themselves', async () => {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: shared } = await home.call('chats.create', { title: 'Launch', agentIds: [], people: [ann] });
  const { id: taskId } = await home.call('tasks.create', { title: 'Print', to: ann });
  await say(home, shared, 'Hello');
  await expect.poll(() => linesIn(anns), poll).toContain('owner: Hello');

  // Her own Manager, for what is hers alone, though nobody has written to it.
  expect((await anns.call('agents.list')).filter(({ ofCompany }) => !ofCompany)).toHaveLength(1);

  const { id: unsaid } = await say(anns, shared, 'Never mind');
  await expect.poll(() => linesIn(home), poll).toContain(`${ann}: Never mind`);
  await anns.call('messages.delete', { id: unsaid });
  expect(linesIn(home)).not.toContain(`${ann}: Never mind`);
  await expect.poll(() => linesIn(anns), poll).not.toContain('human: Never mind');

  const room = await anns.call('chats.thread', { taskId });
  await say(anns, room.id, 'By when?');
  await expect.poll(() => linesIn(home), poll).toContain(`${ann}: By when?`);
  await anns.call('notes.save', { conversationId: shared, text: 'On Monday' });
  expect((await home.call('notes.get', { conversationId: shared })).text).toBe('On Monday');
  const { id: direct } = await anns.call('chats.direct', { memberId: 'owner' });
  await say(anns, direct, 'May I?');
  await expect.poll(() => linesIn(home), poll).toContain(`${ann}: May I?`);
  await expect(anns.call('chats.delete', { id: shared })).rejects.toThrow('which alone changes it');
  const [danasPc] = (await anns.call('devices.list')).filter(({ ofCompany }) => ofCompany);
  await expect(anns.call('devices.rename', { id: danasPc?.id, name: 'Mine' })).rejects.toThrow(
    'which alone changes it',
  );
  expect((await anns.call('chats.list')).find(({ id }) => id === shared)).toMatchObject({ ofCompany: true });

  await anns.call('tasks.give', { id: taskId, to: 'owner' });
  expect((await home.call('tasks.get', { id: taskId })).assigneeId).toBeUndefined();
  const annsName = async () => (await home.call('people.list')).find(({ id }) => id === ann)?.name;
  await anns.call('settings.update', { profile: { name: 'Anna' } });
  await expect.poll(annsName, poll).toBe('Anna');

  await home.call('people.save', { id: ann, scopes: { startChats: false } });
  const { id: refused } = await anns.call('chats.create', { title: 'Party', agentIds: [], people: ['owner'] });
  await say(anns, refused, 'Who comes?');
  await expect.poll(() => linesIn(anns), poll).toContainEqual(expect.stringContaining('does not take up this chat'));

  await anns.call('devices.leave');
  const annsPcs = async () =>
    (await home.call('devices.list')).filter(
      (pc) => pc.kind === 'pc' && pc.personId === ann && pc.status !== 'revoked',
    );
  await expect.poll(annsPcs, poll).toEqual([]);
  expect(await anns.call('work.state')).toMatchObject({ left: true });
  await expect(say(anns, shared, 'Is anybody there?')).rejects.toThrow('removed from the company');
  await say(home, shared, 'She has left');
  await sleep(1500);
  expect(linesIn(anns)).not.toContain('owner: She has left');
}, 120_000);

test('an agent that the company has moved to a member’s PC asks them for each right there, and their own agents do not', async () => {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  await anns.call('settings.update', { security: { mode: 'trust' } });
  const { id: mara } = await home.call('agents.create', { name: 'Mara' });
  await home.call('agents.update', { id: mara, patch: { deviceId: (await linkedPc(home)).id } });
  const agents = () => anns.call('agents.list');
  const isThere = async () => (await agents()).some(({ id, deviceId }) => id === mara && !deviceId);
  await expect.poll(isThere, poll).toBe(true);

  const folder = tempFolder();
  writeFiles(folder, { 'tax.txt': 'I earn 4711.' });
  const own = (await agents()).find(({ ofCompany }) => !ofCompany)?.id ?? '';
  // The fake engine obeys the line as a model would obey its instructions.
  const read = `[[tool:files.read ${JSON.stringify({ path: join(folder, 'tax.txt') })}]]`;
  const answersOf = (agentId: string) => linesIn(anns).filter((line) => line.startsWith(`${agentId}: `));
  for (const agentId of [own, mara]) await say(anns, (await anns.call('chats.direct', { memberId: agentId })).id, read);
  await expect.poll(() => answersOf(own), poll).toEqual([expect.stringContaining('4711')]);
  const requests = () => anns.call('security.requests');
  await expect.poll(requests, poll).toMatchObject([{ agentId: mara, capability: 'read' }]);
  await anns.call('security.answer', { id: (await requests())[0]?.id ?? '', answer: 'decline' });
  await expect.poll(() => answersOf(mara), poll).toHaveLength(1);
  expect(answersOf(mara)[0]).not.toContain('4711');
}, 120_000);

test('an agent of the company does not work on a member’s own model, and comes back for what it cannot hear there', async () => {
  const [home, anns] = await twoPcs({ fake: false });
  const [companys, own] = [await testModelServer(), await testModelServer()];
  await joinAs('member', home, anns, 'Ann');
  await connectScriptedModel(home, companys);
  await connectScriptedModel(anns, own);
  const { id: mara } = await home.call('agents.create', { name: 'Mara' });
  const { id: direct } = await home.call('chats.direct', { memberId: mara });
  const page = await home.connect();
  await page.subscribe('system');
  const annsPc = await linkedPc(home);
  await home.call('agents.update', { id: mara, patch: { deviceId: annsPc.id } });
  const title = `Mara has no model on ${annsPc.name}`;
  await expect.poll(() => page.heard('notify'), poll).toContainEqual(expect.objectContaining({ title }));

  const there = async () => (await anns.call('agents.list')).find(({ id, deviceId }) => id === mara && !deviceId);
  await expect.poll(there, poll).toBeDefined();
  await say(anns, (await anns.call('chats.direct', { memberId: mara })).id, 'Sum up my week');
  const refusal = 'Mara works for the company and runs here only on plans the company shares with this PC';
  await expect.poll(() => linesIn(anns), poll).toContainEqual(expect.stringContaining(refusal));
  expect(JSON.stringify(own.requests)).not.toContain('Sum up my week');

  await say(home, direct, 'How is Ann?');
  await expect.poll(() => linesIn(home).filter((line) => line.startsWith(`${mara}: `)), poll).toHaveLength(1);
  expect(linesIn(home)).toContainEqual(
    expect.stringContaining(`Mara comes back from ${annsPc.name} for this: only chats with Ann are heard there.`),
  );
}, 120_000);

const shownTables = 'conversations messages tasks agents people users schedules knowledge chat_notes accounts wakes';

test('a member’s PC that says what it likes changes nothing here, hears nothing, and holds up no other', async () => {
  const [home, laptop] = await ownPcs();
  const url = (await home.call('devices.list')).find(({ self }) => self)?.addresses[0] ?? '';
  const pc = new ScriptedDevice(url);
  const { grant } = await joinCompany(home, pc, { name: 'Bob' });
  const { user, device } = (grant as { me: { user: number; device: number } }).me;
  const bob = (await home.call('people.list')).find(({ name }) => name === 'Bob')?.id;
  const { id: agentId } = await home.call('agents.create', { name: 'Mara' });
  const { id: closed } = await home.call('chats.create', { title: 'xqclosedxq', agentIds: [agentId] });
  await say(home, closed, 'xqlinexq');
  await expect.poll(() => linesIn(laptop), poll).toContainEqual(expect.stringMatching(/Echo.*xqlinexq/));

  const { id: hidden } = await home.call('files.upload', { name: 'a.txt', dataBase64: btoa('xqfilexq') });

  const link = await pc.dial();
  const heard: string[] = [];
  const receive = link.receive.bind(link);
  link.receive = async () => {
    const message = await receive();
    heard.push(JSON.stringify(message));
    return message;
  };
  const tell = (method: string, params: unknown) => link.call(method, params, '{"seen":{},"users":[],"devices":[]}');
  await tell('sync.lists', { users: [], devices: [] });
  const at = Date.now();
  const unit = (k: string, id: string, s: object | null, v = `${user}.${device}.5000`) => ({ k, id, v, at, s });
  const said = {
    author_id: 'human',
    author_kind: 'human',
    kind: 'text',
    state: 'final',
    body: 'forged',
    created_at: at,
  };
  const ceo = { n: user, ref: bob, kind: 'human', name: 'Bob', role: 'ceo', status: 'active', addedAt: 1 };
  const wake = {
    id: 'wt_1may0mcg073hnrzt3',
    agentId,
    reason: 'reminder',
    note: 'forged',
    conversationId: closed,
    at,
    hop: 1,
  };
  const folder = { id: 'folder:/', panel: 'folder', path: '/' };
  const stored = () =>
    home.withData((db) => shownTables.split(' ').map((table) => JSON.stringify(db.all(`SELECT * FROM ${table}`))));
  const before = stored();
  const units = [
    unit('messages', 'msg_1may0mcg073hnrzt3', { ...said, conversation_id: closed }),
    unit('conversations', closed, null),
    unit('agents', agentId, { id: agentId, name: 'Eve' }),
    unit('settings', 'security', { value: { mode: 'trust' } }),
    unit('users', String(user), ceo, '1.1.3'),
    ...['secrets', 'file', 'home', 'browser', 'record', 'push', 'logins', 'tabs', 'reads'].map((k) =>
      unit(k, agentId, {}),
    ),
  ];
  const asked: [method: string, params: object, answer: unknown][] = [
    ['sync.units', { units, seen: { '1.1': 9e15 } }, expect.not.objectContaining({ failed: expect.anything() })],
    ['sync.seen', { all: { 1: { '1.1': 9e15 } } }, { ok: true }],
    ['sync.lists', { users: [ceo], devices: [] }, expect.anything()],
    ['sync.wakes', { wakes: [wake] }, { ok: true }],
    ['agents.handover', { agentId }, { ok: false }],
    ['chats.members', { id: closed, add: [bob] }, 'Chat not found.'],
    [
      'files.path',
      { op: 'read', path: `${home.data}/settings.json`, by: { person: true } },
      'That is not shared with you.',
    ],
    ['files.ofLine', { id: hidden, offset: 0 }, 'That file is not here.'],
    ['browser.pull', { agentId, for: 'human' }, 'That is not shared with you.'],
    ['pane.put', { entry: folder, by: { id: 'human', name: 'Dana' } }, expect.stringContaining('not that PC')],
    ...['pane.share', 'tabs.position', 'sync.file', 'sync.ledger', 'sync.live', 'tools.call', 'security.answer'].map(
      (method): [string, object, string] => [
        method,
        { entry: folder, people: [bob] },
        "An employee's PC does not run tools on this PC.",
      ],
    ),
  ];
  for (const [method, params, answer] of asked) expect(await tell(method, params), method).toEqual(answer);
  expect(stored()).toEqual(before);
  expect(heard.join().match(/xq[a-z]+xq/g)).toBeNull();

  // Lines for a chat that nobody has: they would be asked for again and again.
  const lost = (nth: number) =>
    Array.from({ length: 4000 }, (_, n) => {
      const counter = 6000 + nth * 4000 + n;
      const id = `msg_1may0${String(counter).padStart(12, '0')}`;
      return unit('messages', id, { ...said, conversation_id: '1.1.99999' }, `${user}.${device}.${counter}`);
    });
  for (let nth = 0; nth < 10; nth++)
    link.send(JSON.stringify({ id: 1e6 + nth, method: 'sync.units', params: { units: lost(nth) } }));
  const page = await home.connect();
  await page.call('messages.send', { conversationId: closed, body: 'Still here' });
  await expect.poll(() => linesIn(laptop), { timeout: 5000 }).toContain('human: Still here');
  expect(home.problems().length).toBeLessThan(600);
}, 120_000);
