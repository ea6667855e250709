import { expect, test } from 'vitest';
import { humanId, ownerEntryId } from '../../../common/ids.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';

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
  await company.meet();
  await company.settle(10_000);
  expect(await pilesAt(home)).toEqual([]);
  expect(countOf(home, 'conversations') - Number(chats)).toBe(30);
  expect(countOf(home, 'tasks') - Number(tasks)).toBe(60);
  expect(countOf(home, 'messages') - Number(lines)).toBeGreaterThanOrEqual(420);
});

test('what a colleague’s PC brings by the thousand waits in one pile, which the owner takes in or leaves there', async () => {
  const { company, home, bobs, bob } = await CompanyOfMembers.start();
  const { id: room } = home.services.chats.create({ agentIds: [], people: [bob], createdBy: humanId });
  await company.meet();
  const { records } = home.services.sync;
  const from = records.peer(bobs.id);
  const { user, device } = bobs.services.numbers.self() ?? {};
  if (!from) throw new Error('Bob is unknown.');
  let counter = 5000;
  const members = ['human', 'owner'].map((member_id) => ({ member_id, kind: 'human', joined_at: 0, left_at: null }));
  const made = (k: string, s: object): SyncUnitWire => {
    const id = `${user}.${device}.${++counter}`;
    // It says that it was away for months.
    const created_at = company.clock.now() - (counter % 90) * dayMs;
    return { k, id, v: id, at: company.clock.now(), s: { id, created_at, ...s } };
  };
  const flood = (chats: number, tasks = 0) => [
    ...Array.from({ length: chats }, () => made('conversations', { title: 'Buy', members })),
    ...Array.from({ length: tasks }, () =>
      made('tasks', { title: 'Buy', conversation_id: room, assignee_kind: 'human', kind: 'todo', status: 'open' }),
    ),
  ];
  const told: string[] = [];
  home.services.bus.on('conversation.upserted', ({ id }) => told.push(id));
  const before = countOf(home, 'conversations');
  const units = flood(1500, 222);
  expect(await records.apply({ units }, from)).not.toHaveProperty('failed');
  expect(countOf(home, 'conversations') - before).toBe(60);
  expect(new Set(told).size).toBe(60);
  expect(await pilesAt(home)).toEqual([{ id: bob, name: 'Bob', chats: 1440, tasks: 22, messages: 0 }]);

  // It brings them again and again, and says something in each.
  const lines = units.slice(1495, 1500).map(({ id }, n) =>
    made('messages', {
      ...{ id: `msg_${n}0000000`, conversation_id: id, author_id: 'human', author_kind: 'human', kind: 'text' },
      ...{ body: 'Buy', state: 'final', attachments: '[]', mentions: '["owner"]', meta: '{}' },
    }),
  );
  company.clock.advance(hourMs * 8);
  await records.apply({ units: [...units, ...lines] }, from);
  expect(countOf(home, 'conversations') - before).toBe(60);

  await callMethod(home.services, 'people.settlePile', { id: bob, take: false });
  expect(await pilesAt(home)).toEqual([]);
  await records.apply({ units }, from);
  expect([countOf(home, 'conversations') - before, await pilesAt(home)]).toEqual([60, []]);

  const next = flood(100);
  await records.apply({ units: next }, from);
  expect(await pilesAt(home)).toMatchObject([{ chats: 80 }]);
  await callMethod(home.services, 'people.settlePile', { id: bob, take: true });
  expect([countOf(home, 'conversations') - before, await pilesAt(home)]).toEqual([160, []]);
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
