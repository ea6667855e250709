import { expect, test } from 'vitest';
import { findDirectChat } from '../../../common/chats/find-direct-chat.ts';
import { leadIdOf } from '../../../common/chats/members.ts';
import { humanId } from '../../../common/ids.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testWork } from '../../../tests/support/test-work.ts';
import { assistantOf } from '../agents/assistant-of.ts';
import { openDirectChat } from '../chats/direct/open-direct-chat.ts';
import { unreadTaskRooms } from '../chats/stores/unread-task-rooms.ts';
import { quotedAskerOf, quoteHiddenText } from './quotes.ts';
import { quoteIntoTaskRoom, taskRoomNote } from './room-note.ts';
import { ensureTaskRoom } from './task-room.ts';

test("a room holds a task's people and agents, follows its owner, and is shared by a quest's to-dos", async () => {
  const { s, tasks, add, lines, ben, ida, mara, theo, ann } = await testWork();
  const membersOf = (id: string) => {
    const members = s.chats.members(ensureTaskRoom(s, id).id);
    return { ids: new Set(members.map(({ memberId }) => memberId)), lead: leadIdOf(members) };
  };
  expect(membersOf(add('Mine'))).toEqual({ ids: new Set([humanId, mara]), lead: mara });

  const quest = add('Fair', ben, { createdBy: mara });
  expect(membersOf(quest)).toEqual({ ids: new Set([ben, mara]), lead: ben });
  const step = add('Stand', ida, { parentId: quest });
  await tasks.give(quest, theo, mara);
  expect(membersOf(step)).toEqual({ ids: new Set([humanId, ben, mara, ida, theo]), lead: theo });
  taskRoomNote(s, step, 'Booked');
  expect(lines(quest)).toEqual(['Part: Stand · Ida', 'Mara → Theo', 'Stand · Booked']);

  expect(() => ensureTaskRoom(s, quest, ann)).toThrow(/^Task not found\.$/);
  expect(taskRoomNote(s, 'gone', 'Lost')).toBeUndefined();
});

test('quoted words leave a room before a colleague joins who could not read them', async () => {
  const { s, tasks, add, chat, say, lines, ben, ann } = await testWork();
  const id = add('Pay rise', ben);
  const secret = say(chat([ben]), 'Raise Bo, not Ann');
  const shared = say(chat([ben], { people: [ann] }), 'Ask payroll');
  expect([quoteIntoTaskRoom(s, id, secret), quoteIntoTaskRoom(s, id, shared)]).toEqual([true, true]);

  await tasks.give(id, ann, humanId);
  expect(quoteIntoTaskRoom(s, id, secret)).toBe(false);
  expect(lines(id)).toEqual(['Ask payroll', quoteHiddenText, 'the person → Ann', quoteHiddenText]);
  const askers = s.chats.messages(id).map((line) => quotedAskerOf(tasks.require(id), line));
  expect(askers).toEqual([humanId, undefined, undefined, undefined]);

  const byHand = add('Bonus', ben);
  quoteIntoTaskRoom(s, byHand, secret);
  s.chats.setMembers(byHand, { add: [ann] }, humanId);
  expect(lines(byHand)).toEqual([quoteHiddenText, 'Added Ann']);
});

test('the owner looks into a room without joining it, and joins it by writing', async () => {
  const { s, add, say, ben, mara } = await testWork();
  const taskId = add('Fair', ben, { createdBy: mara });
  expect(await callMethod(s, 'chats.thread', { taskId })).toMatchObject({ id: taskId, task: true });
  say(taskId, 'Between us', { authorId: ben });
  expect(await callMethod(s, 'chats.threadNews')).toEqual([]);

  say(taskId, 'How far are you?');
  say(taskId, 'Halfway', { authorId: ben });
  expect(await callMethod(s, 'chats.threadNews')).toEqual([taskId]);
});

test('a room is unread for a line that is not silent, and for the owner when their task is done', async () => {
  const { s, tasks, add, done, say, ben } = await testWork();
  const [renamed, finished, spoken] = [add('A', ben), add('B', ben), add('C', ben)];
  tasks.update(renamed, { title: 'A2' }, ben);
  done(finished, ben);
  say(ensureTaskRoom(s, spoken).id, 'Which?', { authorId: ben });
  expect(new Set(unreadTaskRooms(s.db, humanId))).toEqual(new Set([finished, spoken]));
  s.chats.markRead(finished, humanId, 99);
  expect([unreadTaskRooms(s.db, humanId), unreadTaskRooms(s.db, ben)]).toEqual([[spoken], []]);
});

test("a person's assistant is their own; the owner falls back on the top manager", async () => {
  const { s, ann, mara } = await testWork();
  const hire = (name: string, managerId?: string) =>
    s.org.create({ name, mode: 'secretary', managerId, createdBy: humanId }).id;
  hire('Below', mara);
  expect([assistantOf(s, humanId)?.id, assistantOf(s, ann)]).toEqual([mara, undefined]);
  const [anns, owners] = [hire('Hers'), hire('His')];
  s.org.update(anns, { managerId: ann });
  expect([assistantOf(s, humanId)?.id, assistantOf(s, ann)?.id]).toEqual([owners, anns]);
});

test("an agent's main chat is the one-to-one chat, else the oldest with it alone", async () => {
  const { s, chat, ben, ida } = await testWork();
  chat([ben, ida]);
  const alone = chat([ben]);
  s.clock.advance(1);
  chat([ben]);
  const direct = openDirectChat(s, humanId, ben);
  expect(findDirectChat(s.chats.list(), ben)?.id).toBe(direct);
  s.chats.archive(direct);
  expect(findDirectChat(s.chats.list({ includeHidden: true }), ben)?.id).toBe(alone);
});
