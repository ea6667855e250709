import { expect, test } from 'vitest';
import type { ChatSummary } from '../common/records/conversation.ts';
import type { Message } from '../common/records/message.ts';
import { colleagueToken } from './support/colleague.ts';
import { openEventStream } from './support/http-client.ts';
import { insertRows } from './support/insert-rows.ts';
import type { RpcClient } from './support/rpc-client.ts';
import { launchRuntime } from './support/runtime.ts';

type Making =
  | 'spaces.save'
  | 'agents.create'
  | 'people.save'
  | 'chats.create'
  | 'tasks.create'
  | 'messages.send'
  | 'chats.direct'
  | 'chats.thread';

/** Whatever a member must never get carries this word. */
const hush = 'hush';

/** Two spaces with an agent tree each, the member Pia in the shop, and the CEO Carl. */
async function company() {
  const runtime = await launchRuntime();
  const owner = await runtime.connect();
  const make = async (method: Making, params: object) => (await owner.call(method, params)).id;
  const shop = await make('spaces.save', { name: 'Shop', kind: 'brand' });
  const home = await make('spaces.save', { name: `Home ${hush}`, kind: 'private' });
  const mara = await make('agents.create', { name: 'Mara', spaceId: shop });
  const ben = await make('agents.create', { name: 'Ben', spaceId: shop, managerId: mara });
  const butler = await make('agents.create', { name: `Butler ${hush}`, spaceId: home });
  const pia = await make('people.save', { name: 'Pia', scopes: { spaces: [shop] } });
  const carl = await make('people.save', { name: 'Carl', role: 'ceo' });
  const token = colleagueToken(runtime, pia);
  return {
    runtime,
    owner,
    make,
    shop,
    mara,
    ben,
    butler,
    pia,
    carl,
    token,
    member: await runtime.connect({ token }),
    /** Resolves only in a later millisecond, so that whoever joins next has joined after the line. */
    async say(conversationId: string, body: string) {
      const line = await owner.call('messages.send', { conversationId, body });
      await expect.poll(Date.now, { interval: 1 }).toBeGreaterThan(line.createdAt);
      return line;
    },
  };
}

const chatIds = async (client: RpcClient) => (await client.call('chats.list')).map(({ id }) => id);
const refusal = (call: Promise<unknown>) => call.then(String, (error) => `${error.code}: ${error.message}`);
const bodies = (lines: unknown[]) => (lines as Message[]).map(({ body }) => body);

test('a member and a CEO each get their part of a company, and what is hidden answers like what is missing', async () => {
  const { runtime, owner, member, make, say, shop, mara, ben, butler, pia, carl } = await company();
  const ceo = await runtime.connect({ token: colleagueToken(runtime, carl) });
  await member.subscribe('chats', 'org', 'tasks', 'system');

  const board = await make('chats.create', { title: `Board ${hush}`, agentIds: [mara] });
  const launch = await make('chats.create', { title: 'Launch', agentIds: [mara, ben], people: [pia] });
  await owner.call('chats.update', { id: launch, pinned: true, settings: { parentId: board } });
  await owner.call('ui.saveDraft', { conversationId: launch, text: `Draft ${hush}` });
  const household = await make('chats.create', { title: `Household ${hush}`, agentIds: [butler] });
  const ownersDirect = await make('chats.direct', { memberId: mara });
  const direct = (await member.call('chats.direct', { memberId: ben })).id;
  const own = await member.call('chats.create', { title: 'Ideas', agentIds: [ben], firstMessage: 'Hi' });
  const task = { created_by: 'human', assignee_kind: 'human' };
  runtime.withData((db) =>
    insertRows(
      db,
      'tasks',
      { ...task, id: 'task_shelves0', title: 'Shelves', assignee_id: pia },
      { ...task, id: 'task_doctor00', title: hush },
    ),
  );
  const room = (await member.call('chats.thread', { taskId: 'task_shelves0' })).id;
  const ownersRoom = await make('chats.thread', { taskId: 'task_doctor00' });
  await say(room, 'Shelves by Friday');
  for (const id of [board, household, ownersDirect, ownersRoom]) await say(id, `Budget ${hush}`);
  await say(launch, 'Budget is fine, @Pia');
  await owner.call('agents.update', { id: butler, patch: { role: 'Cook' } });

  expect((await chatIds(member)).toSorted()).toEqual([launch, direct, own.id].toSorted());
  expect((await chatIds(ceo)).filter((id) => !id.includes('company_room')).toSorted()).toEqual(
    [board, launch].toSorted(),
  );
  expect(await member.call('spaces.list')).toMatchObject([{ id: shop }]);
  expect(await member.call('agents.list')).toMatchObject([{ id: mara }, { id: ben }]);
  expect(bodies(await member.call('messages.list', { conversationId: room }))).toContain('Shelves by Friday');
  const summary = await member.call('chats.get', { id: launch });
  expect(summary).toMatchObject({ createdBy: 'owner', pinned: false });
  expect([summary.settings, summary.draft]).toEqual([{}, undefined]);
  expect(summary.members.map(({ memberId }) => memberId).toSorted()).toEqual([mara, ben, 'human', 'owner'].toSorted());
  const hits = await member.call('chats.search', { text: 'budget' });
  expect(hits.map(({ message }) => message)).toContainEqual(
    expect.objectContaining({ authorId: 'owner', mentions: ['human'] }),
  );

  const asks = (id: string): [string, object][] => [
    ['chats.get', { id }],
    ['chats.members', { id, add: ['human'] }],
    ['chats.markRead', { id, seq: 1 }],
    ['chats.search', { text: 'budget', conversationId: id }],
    ['chats.thread', { taskId: id }],
    ['messages.list', { conversationId: id }],
    ['messages.send', { conversationId: id, body: 'Let me in' }],
    ['messages.stop', { conversationId: id }],
    ['notes.get', { conversationId: id }],
    ['notes.save', { conversationId: id, text: 'Mine' }],
  ];
  const answers = (client: RpcClient, id: string) => Promise.all(asks(id).map((ask) => refusal(client.call(...ask))));
  const missing = await answers(member, 'ch_missing0');
  expect(missing.filter((answer) => !/^(not_found|forbidden): /.test(answer))).toEqual([]);
  for (const id of [board, household, ownersDirect, ownersRoom]) expect(await answers(member, id)).toEqual(missing);
  for (const id of [household, ownersDirect, direct, own.id, room])
    expect(await refusal(ceo.call('chats.get', { id }))).toBe(missing[0]);

  // Answers and events share one socket, so every event of the steps above has arrived by now.
  expect(member.heard<ChatSummary>('conversation.upserted').map(({ id }) => id)).toContain(launch);
  expect(JSON.stringify([member.events, hits])).not.toContain(hush);
  expect(runtime.problems()).toEqual([]);
});

test('a member hears a chat from joining until leaving, on socket and stream, and nothing once revoked', async () => {
  const { runtime, owner, member, make, say, pia, token } = await company();
  const id = await make('chats.create', { title: 'Plans', agentIds: [] });
  const topic = `chat:${id}`;
  await member.subscribe('chats', topic);
  const early = await say(id, `Before ${hush}`);

  await owner.call('chats.members', { id, add: [pia] });
  await member.subscribe(topic);
  const stream = await openEventStream(runtime.port, token, `chats,${topic}`);
  const streamed = (name: string) => stream.events.filter(({ event }) => event === name).map(({ data }) => data);
  await expect.poll(() => streamed('ready')).toHaveLength(1);
  await owner.call('messages.edit', { id: early.id, body: `Still before ${hush}` });
  await say(id, 'Welcome');
  expect(await member.call('chats.list')).toMatchObject([{ id, unread: 1, last: { body: 'Welcome' } }]);
  const reply = await member.call('messages.send', { conversationId: id, body: 'Thanks', replyTo: early.id });
  expect([reply.authorId, reply.replyTo]).toEqual(['human', undefined]);
  expect(bodies(await member.call('messages.list', { conversationId: id }))).toEqual([
    'Added you',
    'Welcome',
    'Thanks',
  ]);
  expect((await owner.call('messages.list', { conversationId: id })).at(-1)?.authorId).toBe(pia);

  await member.call('chats.members', { id, remove: ['human'] });
  await say(id, `After ${hush}`);
  await owner.call('notes.save', { conversationId: id, text: hush });
  expect(await chatIds(member)).toEqual([]);
  expect(bodies(member.heard('message.created'))).toEqual(['Welcome', 'Thanks']);
  expect(member.heard('conversation.removed')).toContainEqual({ id });
  expect(member.heard('notes.updated')).toEqual([]);

  await owner.call('people.revoke', { id: pia });
  await Promise.all([member.closed, stream.closed]);
  expect(streamed('message.created')).toMatchObject([
    { body: 'Welcome', author: { id: 'owner' } },
    { body: 'Thanks', author: { id: 'human', name: 'Pia' } },
  ]);
  expect(streamed('conversation.removed')).toContainEqual({ id });
  expect(JSON.stringify([member.events, stream.events])).not.toContain(hush);
  expect(await refusal(runtime.call('chats.list', {}, token))).toBe('forbidden: This token was revoked.');
  expect(runtime.problems()).toEqual([]);
});

test('an outside agent is admitted, posts, hears only its chat, is slowed down and removed', async () => {
  const { runtime, owner, member, make, say, pia } = await company();
  const id = await make('chats.create', { title: 'Support', agentIds: [], people: [pia] });
  const other = await make('chats.create', { title: hush, agentIds: [] });
  const admission = { conversationId: id, name: 'Scout' };
  expect(await refusal(member.call('chats.connectExternal', admission))).toMatch(/^forbidden/);
  const { memberId, token } = await owner.call('chats.connectExternal', admission);
  const scout = await runtime.connect({ token });
  await scout.subscribe(`chat:${id}`, `chat:${other}`, 'chats', 'org');
  const stream = await openEventStream(runtime.port, token, `chat:${id},chat:${other}`);
  await expect.poll(() => stream.events[0]).toBeDefined();

  await say(other, hush);
  const question = await say(id, 'Any news, @Scout?');
  const post = (body: string, conversationId = id) => runtime.call('messages.send', { conversationId, body }, token);
  expect(await post('None')).toMatchObject({ authorId: memberId, authorKind: 'external' });
  expect(bodies(await member.call('messages.list', { conversationId: id }))).toEqual([
    'Added Scout',
    question.body,
    'None',
  ]);
  expect(await refusal(post('Hello', other))).toBe('forbidden: External agents can only use their own chat.');
  expect(await refusal(scout.call('chats.list'))).toMatch(/^forbidden/);
  expect(scout.heard('external.mention')).toMatchObject([{ memberId, messageId: question.id }]);
  expect(bodies(scout.heard('message.created'))).toEqual([question.body, 'None']);

  const burst = await Promise.allSettled(Array.from({ length: 10 }, (_, n) => post(`Line ${n}`)));
  expect(burst.filter(({ status }) => status === 'rejected')).toMatchObject([{ reason: { code: 'rate_limited' } }]);

  await owner.call('chats.members', { id, remove: [memberId] });
  await Promise.all([scout.closed, stream.closed]);
  expect(stream.events.map(({ event }) => event)).toContain('external.mention');
  expect(JSON.stringify([scout.events, stream.events])).not.toContain(hush);
  expect(await refusal(post('Back again'))).toBe('forbidden: This token was revoked.');
  expect(runtime.problems()).toEqual([]);
  expect(JSON.stringify(runtime.log())).not.toContain(token);
});
