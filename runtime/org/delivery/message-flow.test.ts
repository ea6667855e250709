import { expect, onTestFinished, test, vi } from 'vitest';
import { lineLevels, type MessagePriority } from '../../../common/chats/line-levels.ts';
import { humanId } from '../../../common/ids.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { armCheckIn } from '../../turns/check-ins/check-in-wake.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import type { NewLine } from '../chats/lines/send-line.ts';
import { addressedSeqs } from './addressed-marks.ts';
import { ChatActivity } from './chat-activity.ts';
import { deliverHandedOver } from './handed-over.ts';
import { MessageFlow } from './message-flow.ts';
import { readThroughSeq } from './read-through.ts';

const day = 24 * 3_600_000;

test('after a restart only the lines that nobody took up are routed again, without new notices', async () => {
  const { services, chat, say, heard, ben, ann } = await testCompany();
  // A line stored just before the stop has no wake.
  const stored = (more: Partial<NewLine> = {}) =>
    say(chat([ben], { people: [ann] }), 'Anybody?', { deliver: false, ...more });
  stored();
  services.clock.advance(3 * day);
  const lost = stored();
  services.chats.status(lost.conversationId, { type: 'note', text: 'A silent line after it' });
  const [read, running, queued] = [stored(), stored(), stored({ deliver: true })];
  // On another PC.
  const ref = `msg:${stored().id}`;
  insertRows(services.db, 'context_items', { agent_id: ben, conversation_id: 'main', item_id: 'm1', ref });
  stored({ authorId: ben });
  stored({ silent: true });
  services.chats.markRead(read.conversationId, ben, read.seq);
  services.runs.start({ agentId: ben, trigger: 'message', conversationId: running.conversationId });
  const before = services.runs.start({ agentId: ben, trigger: 'message', conversationId: lost.conversationId });
  services.runs.update(before.id, { startedAt: services.clock.now() - 1 });
  armCheckIn(services, {
    wokenBy: ownersWords,
    agentId: ben,
    conversationId: lost.conversationId,
    dueAt: services.clock.now() + 2 * day,
  });
  services.clock.advance(day);

  const notices = heard('person.notice');
  const restarted = new MessageFlow(services);
  expect(restarted.recover()).toBe(1);
  expect(services.wakes.claim(ben).map(({ conversationId }) => conversationId)).toEqual([
    queued.conversationId,
    lost.conversationId,
  ]);
  expect(notices).toEqual([]);
  expect(restarted.recover()).toBe(0);
});

test.each(['the owner', 'a colleague'])(
  'after a restart, a line of %s does not go along with what waits for somebody else',
  async (author) => {
    const { services, chat, say, ben, ann } = await testCompany();
    const [waiting, lost] = author === 'the owner' ? [ann, humanId] : [humanId, ann];
    const { conversationId } = say(chat([ben], { people: [ann] }), 'Order tea', { authorId: waiting });
    say(conversationId, 'Order paper', { authorId: lost, deliver: false });
    new MessageFlow(services).recover();
    expect(services.wakes.list(ben).map(({ wokenBy }) => wokenBy.map(({ id }) => id))).toEqual([[waiting], [lost]]);
  },
);

test.each<[string, Partial<NewLine>, ChatSettings, string | undefined, string | undefined]>([
  ['a plain answer', {}, {}, 'reply', 'reply'],
  ['an important one', { priority: 'important' }, { notifications: 'mentions' }, 'important', 'important'],
  ["an agent's mention", { body: '@Ann' }, {}, 'reply', 'reply'],
  ['the same where only mentions reach the owner', { body: '@Ann' }, { notifications: 'mentions' }, 'reply', 'reply'],
  [
    'a question that is no to-do',
    { body: '```ui\n{"type":"choice","question":"Tea?","options":["Yes","No"]}\n```' },
    {},
    'important',
    undefined,
  ],
  [
    'a question to a colleague',
    { body: '@Ann\n```ui\n{"type":"choice","question":"Tea?","options":["Yes","No"]}\n```' },
    {},
    undefined,
    'important',
  ],
  [
    'one that is a to-do, which tells of itself, and which that colleague cannot be given',
    { body: '@Ann\n```ui\n{"type":"choice","question":"Tea?","options":["Yes","No"],"todo":true}\n```' },
    {},
    undefined,
    'reply',
  ],
  [
    'the same, sent as important',
    {
      body: '@Ann\n```ui\n{"type":"choice","question":"Tea?","options":["Yes","No"],"todo":true}\n```',
      priority: 'important',
    },
    {},
    undefined,
    'important',
  ],
  ['a chat that the owner muted', {}, { notifications: 'off' }, 'reply', 'reply'],
  ['a silent line', { silent: true }, {}, undefined, undefined],
  ['a line in a call', { meta: { call: { id: 'call1' } } }, {}, undefined, undefined],
  ['a working chat', {}, { hiddenFromList: true }, undefined, undefined],
  ["the owner's mention", { authorId: 'human', body: '@Ann' }, {}, undefined, 'important'],
])('notices for %s', async (_, line, settings, forOwner, forColleague) => {
  const { services, chat, say, heard, ben, ann } = await testCompany();
  services.people.save({ id: ann, scopes: { spaces: [] } });
  const [owners, colleagues] = [heard('notify'), heard('person.notice')];
  say(chat([ben], { people: [ann], settings }), '**Ready**', { authorId: ben, ...line });
  expect([owners[0]?.kind, colleagues[0]?.kind]).toEqual([forOwner, forColleague]);
  if (forOwner)
    expect(owners).toMatchObject([{ title: 'Ben · Launch', body: line.body?.replace(/^```.*/s, '[Tea?]') ?? 'Ready' }]);
});

test('a voice note waits for its transcript, for a while, and not once it is deleted', async () => {
  const { services, chat, say, woken, mara, ben, ida } = await testCompany({
    files: { path: () => import.meta.filename, reclaim() {} },
    stt: { state: () => 'ready' },
  });
  useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const attachments = [{ fileId: 'a'.repeat(64), name: 'note.webm', mime: 'audio/webm;codecs=opus', size: 9 }];
  const [transcribed, , deleted] = [mara, ben, ida].map((agentId) => say(chat([agentId]), '', { attachments }));
  expect(woken()).toEqual({});
  services.chats.edit(transcribed!.id, 'Call the bank', 'human');
  services.chats.removeMessage(deleted!.id, 'human');
  expect(woken()).toEqual({ Mara: 'message' });
  services.wakes.cancel(mara);
  vi.advanceTimersByTime(60_000);
  expect(woken()).toEqual({ Ben: 'message' });
});

test('outside agents hear of their mentions, and lose their tokens with their place or their chat', async () => {
  const { services, chat, say, heard, ben } = await testCompany();
  const room = chat([ben]);
  const [scout, clerk] = ['ext:api:0123456789:Scout', 'ext:api:abcdef0123:Clerk'];
  services.chats.setMembers(room, { add: [scout, clerk] }, 'human');
  for (const id of [scout, clerk]) {
    const sql = `INSERT INTO tokens (id, device_id, kind, hash, scope, created_at) VALUES (?, ?, 'external-agent', ?, ?, 1)`;
    services.db.run(sql, [id, id, id, JSON.stringify({ conversationId: room })]);
  }
  const [mentions, revoked] = [heard('external.mention'), heard('external.revoked')];
  const { id: messageId } = say(room, '@scout, quietly', { silent: true });
  expect(mentions).toMatchObject([{ memberId: scout, messageId }]);
  services.chats.setMembers(room, { remove: [scout] }, 'human');
  expect(revoked).toEqual([{ memberId: scout, conversationId: room }]);
  services.chats.remove(room);
  expect(revoked.map(({ memberId }) => memberId)).toEqual([scout, clerk]);
});

test('lines handed over from another PC are marked and steer, or interrupt where their level says so', async () => {
  const levels: Record<string, unknown> = lineLevels;
  levels.alarm = lineLevels.important;
  onTestFinished(() => void delete levels.alarm);
  const turns = { offer: vi.fn(async () => {}) };
  const { services, chat, say, ben, ida } = await testCompany({ turns });
  const room = chat([ben, ida]);
  for (const body of ['For all', '@Ben for you']) say(room, body, { deliver: false });
  deliverHandedOver(services, ben, room);
  expect([...addressedSeqs(services, ben, room)]).toEqual([2]);
  say(room, 'Stop', { deliver: false, priority: 'alarm' as MessagePriority });
  deliverHandedOver(services, ben, room);
  expect(turns.offer.mock.calls).toEqual([
    [ben, room, 'normal'],
    [ben, room, 'alarm'],
  ]);
});

test('the activity view names only the chats and tasks whose agents changed', async () => {
  const { services } = await testCompany();
  const onChange = vi.fn();
  const activity = new ChatActivity(services.bus, onChange);
  const announce = (...entries: [string, string, string?][]) => {
    const active = entries.map(([agentId, conversationId, taskId]) => ({
      agentId,
      conversationId,
      taskId,
      runId: 'r',
      startedAt: 1,
      chats: [],
    }));
    services.bus.emit('agent.activity', { active });
  };
  announce(['a', 'stays'], ['b', 'ends', 'task']);
  expect([activity.running('task', 'b'), activity.running('task', 'a')]).toEqual([true, false]);
  announce(['c', 'begins'], ['a', 'stays']);
  expect(onChange).toHaveBeenLastCalledWith({ chats: ['ends', 'begins'], tasks: ['task'] });
});

test('a turn has not read what its engine has not confirmed', () => {
  const unconfirmed = [
    { chatId: 'own', after: 10 },
    { chatId: 'other', after: 3 },
  ];
  const turn = { lastSeq: 12, steeredSeq: 14, others: new Map([['other', 7]]), unconfirmed };
  expect(['own', 'other', 'unknown'].map((id) => readThroughSeq(turn, id, 'own'))).toEqual([12, 3, 0]);
});
