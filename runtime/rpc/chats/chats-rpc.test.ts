import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { Notifier } from '../../server/notifier/notifier.ts';
import { eventDataFor } from '../../server/rpc/events/event-filter.ts';

test('a chat is started, changed, read, searched, archived and deleted', async () => {
  const { services, chat, say, woken, mara, ben } = await testCompany();
  const list = (params?: object) => callMethod(services, 'chats.list', params);
  const made = await callMethod(services, 'chats.create', {
    agentIds: [ben],
    firstMessage: 'Plan the launch',
  });
  const { id } = made;
  expect([made.title, made.lastSeq, woken()]).toEqual(['Plan the launch', 1, { Ben: 'message' }]);
  expect(services.kv.get('ui', 'lastConversationId')).toBe(id);

  expect(await callMethod(services, 'chats.members', { id, add: [mara], lead: mara })).toHaveLength(3);
  const parentId = chat([ben]);
  const settings = { sound: false, notifications: 'all', mode: 'ignored', parentId };
  await callMethod(services, 'chats.update', { id, title: 'Spring', pinned: true, settings });
  const updated = await callMethod(services, 'chats.update', { id, settings: { sound: null } });
  expect(updated.settings).toEqual({ notifications: 'all', parentId, namedBy: 'human' });

  const choose = (ofAgent: string, settings: object) => callMethod(services, 'chats.update', { id, ofAgent, settings });
  await choose(ben, { efforts: { [ben]: 'low' }, temperatures: { [ben]: 1 } });
  await choose(mara, { efforts: { [mara]: 'high' } });
  const { efforts, temperatures } = (await choose(ben, { efforts: {} })).settings;
  expect([efforts, temperatures]).toEqual([{ [mara]: 'high' }, { [ben]: 1 }]);

  const answer = say(id, 'Die Übersicht steht', { authorId: ben });
  await callMethod(services, 'chats.markRead', { id, messageId: say(parentId, 'Of another chat').id });
  expect((await list())[0]).toMatchObject({ id, title: 'Spring', unread: 1, last: answer });
  await callMethod(services, 'chats.markRead', { id, messageId: answer.id });
  expect(await callMethod(services, 'chats.get', { id })).toMatchObject({ unread: 0 });
  expect(await callMethod(services, 'chats.search', { text: 'uebersicht' })).toEqual([
    { message: answer, conversationTitle: 'Spring', snippet: answer.body },
  ]);

  await callMethod(services, 'chats.archive', { id });
  expect([(await list()).length, (await list({ includeHidden: true, search: 'spring' })).length]).toEqual([1, 1]);
  await expect(callMethod(services, 'chats.delete', { id }, callers.lanPhone)).rejects.toMatchObject({
    code: 'forbidden',
  });
  await callMethod(services, 'chats.delete', { id }, callers.phone);
  await expect(callMethod(services, 'chats.get', { id })).rejects.toThrow('Chat not found.');
  expect(services.log.problems()).toEqual([]);
});

test('an answer is unread once it is there, though the chat was read while it was being written', async () => {
  const { services, chat, say, mara } = await testCompany();
  const timers = new ManualTimers(services.clock);
  const notifications = new Notifier(services, timers);
  const rungOnPhones: string[] = [];
  notifications.addChannel(({ title }) => rungOnPhones.push(title));
  services.settings.update({ notifications: { pushFor: ['reply'] } });
  const id = chat([mara]);
  const unread = async () => (await callMethod(services, 'chats.get', { id })).unread;
  say(id, 'Let me look', { authorId: mara });
  notifications.notify({ person: humanId }, { kind: 'reply', title: 'Mara', body: '', conversationId: id });
  const answer = services.chats.postAgentMessage(id, mara, undefined, { body: 'The plan', state: 'streaming' });
  expect(await unread()).toBe(1);
  await callMethod(services, 'chats.markRead', { id, seq: answer.seq });
  expect(await unread()).toBe(0);
  await timers.pass(minuteMs);
  expect(rungOnPhones).toEqual([]);
  services.chats.messageStore.update({ ...answer, body: 'The plan stands.', state: 'final' });
  expect(await unread()).toBe(1);
  await callMethod(services, 'chats.markRead', { id, seq: answer.seq });
  expect(await unread()).toBe(0);
});

test('no agent and no script reads what the person has typed and not sent', async () => {
  const { services, chat, heard, mara, ben } = await testCompany();
  const events = heard('conversation.upserted');
  const ids = [openDirectChat(services, humanId, ben)!, chat([mara, ben])];
  for (const conversationId of ids) {
    await callMethod(services, 'ui.saveDraft', { conversationId, text: 'Shall we let Ben go?' });
    services.chats.update(conversationId, { pinned: true }, humanId);
  }
  const readBy = async (scope: CallerScope) => {
    const calls: [string, object][] = [
      ['ui.state', {}],
      ['chats.list', {}],
    ];
    calls.push(...ids.map((id): [string, object] => ['chats.get', { id }]));
    const answers = await Promise.all(calls.map((call) => callMethod(services, ...call, scope).catch(String)));
    const told = events.map((data) => eventDataFor(scope, 'conversation.upserted', data));
    return JSON.stringify([answers, told]).includes('let Ben go');
  };
  const scopes = [callers.window, callers.phone, callers.agent(mara), callers.agent(ben), callers.script];
  expect(await Promise.all(scopes.map(readBy))).toEqual([true, true, false, false, false]);
});

test('chats.direct brings the archived one-to-one chat back', async () => {
  const { services, ben } = await testCompany();
  const { id } = await callMethod(services, 'chats.direct', { memberId: ben });
  services.chats.archive(id);
  const again = await callMethod(services, 'chats.direct', { memberId: ben });
  expect([again.id, again.archivedAt, again.members.length]).toEqual([id, undefined, 2]);
  await expect(callMethod(services, 'chats.direct', { memberId: 'human' })).rejects.toThrow('someone other than you');
});

test('a refused call changes nothing', async () => {
  const { services, chat, ben, ida, mara } = await testCompany();
  const [id, parentId] = [chat([ben]), chat([ben])];
  services.agents.archive(ida);
  const before = services.chats.list({ includeHidden: true });
  const refusals: [string, object, string][] = [
    ['chats.create', { agentIds: [ben], firstMessage: 'x'.repeat(100_001) }, 'at most 100000 characters'],
    ['chats.create', { agentIds: [ben], people: ['per_unknown00'] }, 'no longer in the organisation'],
    ['chats.create', { agentIds: [ben], people: ['Ann'] }, 'Person not found.'],
    ['chats.create', { agentIds: [ben, ida] }, 'Ida is archived'],
    ['chats.members', { id, lead: mara }, 'Mara is not an agent in this chat'],
    ['chats.members', { id, add: [ida] }, 'Ida is archived'],
    ['chats.update', { id, title: 'Two\nlines', settings: { parentId } }, 'a single line'],
    ['chats.update', { id, settings: { system: true } }, '"settings.system": expected one of notifications,'],
    ['chats.update', { id, settings: { modelHints: { [ben]: 'no model' } } }, 'agent id → model id'],
    ['chats.update', { id, settings: { temperatures: { [ben]: 1.5 } } }, 'agent id → a number 0..1'],
    ['chats.update', { id, settings: { hiddenFromList: null } }, 'Hiding a chat is only possible on the PC.'],
    ['chats.markRead', { id }, '"seq": expected a number'],
  ];
  for (const [method, params, text] of refusals)
    await expect(callMethod(services, method, params, callers.phone)).rejects.toThrow(text);
  expect(services.chats.list({ includeHidden: true })).toEqual(before);
});

test('an agent reaches no chat that two others have alone', async () => {
  const { services, mara, ben, say } = await testCompany();
  const id = openDirectChat(services, humanId, ben);
  const line = say(id, 'My salary is a secret');
  const run = services.runs.start({ agentId: ben, trigger: 'message', conversationId: id });
  const calls: [method: string, params: object][] = [
    ['chats.get', { id }],
    ['chats.update', { id, title: 'Hers' }],
    ['messages.list', { conversationId: id }],
    ['messages.edit', { id: line.id, body: 'x' }],
    ['chats.export', { conversationIds: [id] }],
    ['notes.get', { conversationId: id }],
    ['runs.items', { runId: run.id }],
    // What an agent has put into a line there: it would read it, and answer it in the person's name.
    ['blocks.appHtml', { messageId: line.id, blockIndex: 0 }],
    ['blocks.answer', { messageId: line.id, blockIndex: 0, answer: 'yes' }],
  ];
  for (const [method, params] of calls)
    await expect(callMethod(services, method as never, params as never, callers.agent(mara)), method).rejects.toThrow(
      'between two others alone',
    );
  await expect(callMethod(services, 'agents.log', { id: ben }, callers.agent(mara))).rejects.toThrow('my tool');
  expect(await callMethod(services, 'chats.search', { text: 'salary' }, callers.agent(mara))).toEqual([]);
  expect(await callMethod(services, 'chats.search', { text: 'salary' }, callers.agent(ben))).toHaveLength(1);
});
