import { expect, test, vi } from 'vitest';
import { humanId, ownerEntryId } from '../../../common/ids.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { dayMs, hourMs, secondMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { makeRoom } from '../../visibility/bring-limit.ts';
import { syncMethods } from '../links/peer-methods.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';
import { personsLine } from './forge.test-support.ts';

const countOf = ({ services }: PlayedPc, table: string) =>
  Number(services.db.get(`SELECT count(*) AS count FROM ${table}`)?.count);
const chatWithOwner = ({ services }: PlayedPc, title: string) =>
  services.chats.create({ title, agentIds: [], people: [ownerEntryId], createdBy: humanId }).id;
const say = ({ services }: PlayedPc, conversationId: string, body: string) =>
  services.chats.send({ conversationId, authorId: humanId, body }).id;
const pilesAt = ({ services }: PlayedPc) => callMethod(services, 'people.piles', {});

test('what a PC brings that was off for three months comes in without a question', async () => {
  const { company, home, bobs } = await CompanyOfMembers.start();
  await company.meet();
  bobs.loseAll();
  const [chats, tasks, lines] = ['conversations', 'tasks', 'messages'].map((table) => countOf(home, table));
  for (let day = 0; day < 90; day++) {
    company.clock.advance(dayMs);
    if (day % 3 > 0) continue;
    const chat = chatWithOwner(bobs, `Day ${day}`);
    for (let n = 0; n < 14; n++) say(bobs, chat, `Line ${n}`);
    for (const title of ['Call', 'Write'])
      bobs.services.tasks.create({ title, conversationId: chat, createdBy: humanId, assigneeKind: 'human' });
  }
  await company.meet(home, bobs);
  await company.settle(3000);
  expect(await pilesAt(home)).toEqual([]);
  expect(countOf(home, 'conversations') - Number(chats)).toBe(30);
  expect(countOf(home, 'tasks') - Number(tasks)).toBe(60);
  expect(countOf(home, 'messages') - Number(lines)).toBeGreaterThanOrEqual(420);
});

/** Bob's PC says what a test has it say. */
async function bentPc() {
  const { company, home, bobs, bob } = await CompanyOfMembers.start();
  const { id: room } = home.services.chats.create({ agentIds: [], people: [bob], createdBy: humanId });
  await company.meet();
  const { records } = home.services.sync;
  const from = records.peer(bobs.id);
  const { user, device } = bobs.services.numbers.self() ?? {};
  if (!from) throw new Error('Bob is unknown.');
  let counter = 5000;
  const make = (k: string, count: number, s: object) =>
    Array.from({ length: count }, (): SyncUnitWire => {
      const v = `${user}.${device}.${++counter}`;
      const id = k === 'messages' ? `msg_${String(counter).padStart(8, '0')}` : v;
      // It says that it was away for months.
      const created_at = company.clock.now() - (counter % 90) * dayMs;
      return { k, id, v, at: company.clock.now(), s: { id, created_at, ...s } };
    });
  const members = ['human', 'owner'].map((member_id) => ({ member_id, kind: 'human', joined_at: 0, left_at: null }));
  const before = countOf(home, 'conversations');
  return {
    company,
    home,
    bob,
    room,
    chats: (count: number) => make('conversations', count, { title: 'Buy', members }),
    tasks: (count: number) =>
      make('tasks', count, { title: 'Buy', conversation_id: room, assignee_kind: 'human', status: 'open' }),
    lines: (count: number, conversation_id: string) =>
      make('messages', count, {
        ...personsLine,
        conversation_id,
        body: 'Buy',
        mentions: '["owner"]',
      }),
    bring: (...units: SyncUnitWire[]) => records.apply({ units, seen: { [`${user}.${device}`]: counter } }, from),
    claimed: () => counter - (records.vector()[`${user}.${device}`] ?? 0),
    settle: (take: boolean) => callMethod(home.services, 'people.settlePile', { id: bob, take }),
    newChats: () => countOf(home, 'conversations') - before,
  };
}

test('what a colleague’s PC brings by the thousand waits in one pile, which the owner takes in or leaves there', async () => {
  const { company, home, bob, chats, tasks, lines, bring, settle, newChats } = await bentPc();
  const told = new Set<string>();
  home.services.bus.on('conversation.upserted', ({ id }) => told.add(id));
  const rung = vi.fn();
  home.services.bus.on('notify', ({ toast }) => toast && rung());
  const [flood, work] = [chats(1500), tasks(222)];
  expect(await bring(...flood, ...work)).not.toHaveProperty('failed');
  expect([newChats(), told.size]).toEqual([60, 60]);
  expect(await pilesAt(home)).toEqual([{ id: bob, name: 'Bob', chats: 1440, tasks: 22, messages: 0 }]);

  // It brings them again and again, and calls for the owner in each.
  company.clock.advance(8 * hourMs);
  await bring(...flood, ...flood.flatMap(({ id }) => lines(1, id)));
  expect([newChats(), rung.mock.calls.length]).toEqual([60, 5]);

  await settle(false);
  await bring(...flood, ...work);
  expect([newChats(), await pilesAt(home)]).toEqual([60, []]);

  await bring(...chats(100));
  expect(await pilesAt(home)).toMatchObject([{ chats: 80 }]);
  await settle(true);
  expect([newChats(), await pilesAt(home)]).toEqual([160, []]);
});

test('what a colleague’s PC changes by the thousand is done one by one, and then waits on it for another day', async () => {
  const { company, home, bob, tasks, bring } = await bentPc();
  const [first, ...later] = tasks(31);
  await bring(...(first ? [first] : []));
  company.clock.advance(hourMs);
  const changes = later.map((unit, n) => {
    const s = { ...first?.s, title: `Buy ${n}` };
    return { ...unit, id: first?.id ?? '', at: company.clock.now() + n * secondMs, s };
  });
  let round = 0;
  const count = () => {
    round++;
    next = setImmediate(count);
  };
  let next = setImmediate(count);
  const rounds: number[] = [];
  home.services.bus.on('task.upserted', ({ title }) => title.startsWith('Buy ') && rounds.push(round));
  makeRoom(home.services, bob, 'changes', -2980);
  expect((await bring(...changes)).failed).toHaveLength(10);
  clearImmediate(next);
  // Others have their turn between two of them.
  expect(new Set(rounds).size).toBe(20);
});

test.each([true, false])('a colleague’s PC hears which of its lines wait; taken in: %s', async (take) => {
  const { home, bob, room, lines, bring, settle, claimed } = await bentPc();
  // It has brought many already.
  makeRoom(home.services, bob, 'messages', -2970);
  const flood = lines(60, room);
  expect((await bring(...flood)).failed).toHaveLength(30);
  expect(await pilesAt(home)).toMatchObject([{ messages: 30 }]);
  expect(claimed()).toBeGreaterThan(0);
  await settle(take);
  expect(await bring(...flood)).not.toHaveProperty('failed');
  expect([countOf(home, "messages WHERE body = 'Buy'"), claimed()]).toEqual([take ? 60 : 30, 0]);
});

test('a chat that waited comes in with its lines, and its PC never says that it has come before', async () => {
  const { company, home, bobs, bob } = await CompanyOfMembers.start();
  await company.meet();
  const chats = Array.from({ length: 70 }, (_, n) => chatWithOwner(bobs, `Chat ${n}`));
  const lines = chats.map((id) => say(bobs, id, 'Hello'));
  await company.settle(10_000);
  const late = chats.filter((id) => !home.services.chats.get(id));
  expect(await pilesAt(home)).toEqual([{ id: bob, name: 'Bob', chats: 10, tasks: 0, messages: 0 }]);
  const received = async () => {
    const asked = chats.map(async (conversationId, at) => {
      const ids = [lines[at] ?? ''];
      const receipts = await callMethod(bobs.services, 'sync.receipts', { conversationId, ids });
      return Object.values(receipts).some(({ on }) => on.length > 0);
    });
    return (await Promise.all(asked)).filter(Boolean).length;
  };
  expect(await received()).toBe(60);
  const notes = bobs.services.db.all("SELECT body FROM messages WHERE kind = 'status' AND body LIKE '%company%'");
  expect(notes).toEqual([]);

  await callMethod(home.services, 'people.settlePile', { id: bob, take: true });
  await company.settle(10_000);
  expect(late.map((id) => home.services.chats.messages(id).map(({ body }) => body))).toEqual(late.map(() => ['Hello']));
  expect(await received()).toBe(70);
});

test('a colleague’s PC that names thousands of sources has nobody look up each of them', async () => {
  const { company, home, bobs } = await CompanyOfMembers.start();
  await company.meet();
  const { user } = bobs.services.numbers.self() ?? {};
  const seen = Object.fromEntries(Array.from({ length: 5000 }, (_, n) => [`${user}.${n + 100}`, 5]));
  const looksUp = vi.spyOn(home.services.db, 'get');
  const { 'sync.have': have, 'sync.units': take } = syncMethods(home.services);
  await have({ seen }, bobs.id);
  await take({ units: [], seen }, bobs.id);
  expect(looksUp.mock.calls.length).toBeLessThan(500);
});
