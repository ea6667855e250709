import { expect, test } from 'vitest';
import { findDirectChat } from '../../../common/chats/find-direct-chat.ts';
import { quoteHiddenText } from '../../../common/chats/line-rules.ts';
import { leadIdOf } from '../../../common/chats/members.ts';
import { humanId } from '../../../common/ids.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testWork } from '../../../tests/support/test-work.ts';
import { returnTask } from '../../tasks/work/giving/give-task.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { assistantOf } from '../agents/own-agents.ts';
import { openDirectChat } from '../chats/direct/open-direct-chat.ts';
import { unreadTaskRooms } from '../chats/stores/unread-rooms.ts';
import { quotedAskerOf } from './quotes.ts';
import { quoteIntoTaskRoom, taskRoomNote } from './room-note.ts';
import { ensureTaskRoom } from './task-room.ts';

test("a room holds a task's people and agents, follows its owner, and is shared by a quest's to-dos", async () => {
  const { services, tasks, add, lines, ben, ida, mara, theo, ann } = await testWork();
  const membersOf = (id: string) => {
    const members = services.chats.members(ensureTaskRoom(services, id).id);
    return { ids: new Set(members.map(({ memberId }) => memberId)), lead: leadIdOf(members) };
  };
  expect(membersOf(add('Mine'))).toEqual({ ids: new Set([humanId, mara]), lead: mara });

  const quest = add('Fair', ben, { createdBy: mara });
  expect(membersOf(quest)).toEqual({ ids: new Set([ben, mara]), lead: ben });
  const step = add('Stand', ida, { parentId: quest });
  await tasks.give(quest, theo, mara);
  expect(membersOf(step)).toEqual({ ids: new Set([humanId, ben, mara, ida, theo]), lead: theo });
  taskRoomNote(services, step, 'Booked');
  expect(lines(quest)).toEqual(['Part: Stand · Ida', 'Mara → Theo', 'Stand · Booked']);

  expect(() => ensureTaskRoom(services, quest, ann)).toThrow(/^Task not found\.$/);
  expect(taskRoomNote(services, 'gone', 'Lost')).toBeUndefined();
});

test('quoted words leave a room before a colleague joins who could not read them', async () => {
  const { services, tasks, add, chat, say, lines, ben, ann } = await testWork();
  const id = add('Pay rise', ben);
  const secret = say(chat([ben]), 'Raise Bo, not Ann');
  const shared = say(chat([ben], { people: [ann] }), 'Ask payroll');
  expect([quoteIntoTaskRoom(services, id, secret), quoteIntoTaskRoom(services, id, shared)]).toEqual([true, true]);

  await tasks.give(id, ann, humanId);
  expect(quoteIntoTaskRoom(services, id, secret)).toBe(false);
  expect(lines(id)).toEqual(['Ask payroll', quoteHiddenText, 'the person → Ann', quoteHiddenText]);
  const askers = services.chats.messages(id).map((line) => quotedAskerOf(tasks.require(id), line));
  expect(askers).toEqual([humanId, undefined, undefined, undefined]);

  const byHand = add('Bonus', ben);
  quoteIntoTaskRoom(services, byHand, secret);
  services.chats.setMembers(byHand, { add: [ann] }, humanId);
  expect(lines(byHand)).toEqual([quoteHiddenText, 'Added Ann']);
});

test("who can't do a task reads what is said to that, until somebody else has the task", async () => {
  const { services, tasks, add, say, ben, ann } = await testWork();
  const quest = add('Fair', ben);
  const [stand, signs] = ['Stand', 'Signs'].map((title) =>
    add(title, ann, { parentId: quest, assigneeKind: 'human', createdBy: humanId }),
  );
  const reads = () => services.chats.isMember(quest, ann) && colleagueCanSeeTask(services.db, ann, { id: stand! });
  say(ensureTaskRoom(services, quest).id, 'Who builds the stand?');
  returnTask(services, tasks.require(stand!), 'declined', ann, 'Ill');
  await tasks.give(signs!, ben, humanId);
  expect([reads(), tasks.require(stand!).assigneeId]).toEqual([true, undefined]);
  await tasks.give(stand!, ben, humanId);
  expect(reads()).toBe(false);
});

test('the owner looks into a room without joining it, and joins it by writing', async () => {
  const { services, add, say, ben, mara } = await testWork();
  const taskId = add('Fair', ben, { createdBy: mara });
  expect(await callMethod(services, 'chats.thread', { taskId })).toMatchObject({ id: taskId, task: true });
  say(taskId, 'Between us', { authorId: ben });
  expect(await callMethod(services, 'chats.threadNews')).toEqual([]);

  say(taskId, 'How far are you?');
  say(taskId, 'Halfway', { authorId: ben });
  expect(await callMethod(services, 'chats.threadNews')).toEqual([taskId]);
});

test('a room is unread for a line that is not silent, and for the owner when their task is done', async () => {
  const { services, tasks, add, done, say, ben } = await testWork();
  const [renamed, finished, spoken] = [add('A', ben), add('B', ben), add('C', ben)];
  done(add('Buy milk'), humanId);
  tasks.update(renamed, { title: 'A2' }, ben);
  done(finished, ben);
  say(ensureTaskRoom(services, spoken).id, 'Which?', { authorId: ben });
  expect(new Set(unreadTaskRooms(services.db, humanId))).toEqual(new Set([finished, spoken]));
  services.chats.markRead(finished, humanId, 99);
  expect([unreadTaskRooms(services.db, humanId), unreadTaskRooms(services.db, ben)]).toEqual([[spoken], []]);
});

test("a person's assistant is their own; the owner falls back on the top manager", async () => {
  const { services, ann, mara } = await testWork();
  const hire = (name: string, managerId?: string) =>
    services.agents.create({ name, mode: 'secretary', managerId, createdBy: humanId }).id;
  hire('Below', mara);
  expect([assistantOf(services, humanId)?.id, assistantOf(services, ann)]).toEqual([mara, undefined]);
  const [anns, owners] = [hire('Hers'), hire('His')];
  services.agents.update(anns, { managerId: ann });
  expect([assistantOf(services, humanId)?.id, assistantOf(services, ann)?.id]).toEqual([owners, anns]);
});

test("an agent's main chat is the one-to-one chat, else the oldest with it alone", async () => {
  const { services, chat, ben, ida } = await testWork();
  chat([ben, ida]);
  const alone = chat([ben]);
  services.clock.advance(1);
  chat([ben]);
  const direct = openDirectChat(services, humanId, ben);
  expect(findDirectChat(services.chats.list(), ben)?.id).toBe(direct);
  services.chats.archive(direct);
  expect(findDirectChat(services.chats.list({ includeHidden: true }), ben)?.id).toBe(alone);
});
