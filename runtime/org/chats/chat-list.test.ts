import { expect, test } from 'vitest';
import { companyRoomId } from '../../../common/ids.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { TasksRepo } from '../../tasks/store/tasks-repo.ts';
import { colleagueChatAccess, colleagueUnread } from '../../visibility/chat-access.ts';
import { markCompanyRoom } from './company-room-settings.ts';

test("the list shows the person's own chats, pinned first, then by their last line that was not quiet", async () => {
  const { services, chat, say, ben, ida } = await testCompany();
  const [pinned, older, newer, archived] = [
    chat([ben]),
    chat([ben]),
    chat([ida], { title: 'Büro' }),
    chat([ben]),
  ] as const;
  const team = chat([ben], { humans: false });
  new TasksRepo(services.db).insert(sampleTask('task1'));
  chat([ben], { id: 'task1' });
  services.chats.update(pinned, { pinned: true }, 'human');
  services.chats.archive(archived);
  for (const [room, silent] of [
    [older, false],
    [newer, false],
    [older, true],
  ] as const) {
    services.clock.advance(1);
    say(room, 'Hi', { silent });
  }
  const ids = (options?: object) => services.chats.list(options).map(({ id }) => id);
  expect(ids()).toEqual([pinned, newer, older]);
  expect(ids({ includeHidden: true }).slice(3)).toEqual([team, archived, companyRoomId]);
  expect(services.chats.list({ threads: true }).filter(({ task }) => task)).toMatchObject([{ id: 'task1' }]);
  expect([ids({ search: 'buero ida' }), ids({ forMember: ida })]).toEqual([[newer], [newer]]);
});

test('a summary counts what the owner has not read, and shows the last line worth showing', async () => {
  const { services, chat, say, heard, ben, ida } = await testCompany();
  const room = chat([ben]);
  const tasks = new TasksRepo(services.db);
  tasks.insert(sampleTask('mine', { conversationId: room, assigneeId: ben }));
  tasks.insert(sampleTask('step', { conversationId: room, parentId: 'mine' }));
  tasks.insert(sampleTask('theirs', { conversationId: room, createdBy: ida, status: 'done' }));
  const byBen = { authorId: ben };
  say(room, 'Read by answering', byBen);
  say(room, 'Go');
  say(room, 'Urgent', { ...byBen, priority: 'important' });
  const last = say(room, 'Last', byBen);
  say(room, 'Quiet', { ...byBen, silent: true });
  say(room, 'Spoken', { ...byBen, meta: { call: { id: 'call1' } } });
  for (const taskId of ['mine', 'theirs']) services.chats.status(room, { type: 'task_done', text: 'Done' }, { taskId });
  services.chats.saveDraft(room, 'Half a thought');
  expect(services.chats.summary(room)).toMatchObject({
    unread: 3,
    importantUnread: 1,
    openTasks: 1,
    last,
    draft: 'Half a thought',
  });
  expect(services.chats.list()).toEqual([services.chats.summary(room)]);

  const record = say(room, 'Call', { authorId: 'system', kind: 'status', meta: { call: { id: 'call1', lines: [] } } });
  services.chats.saveDraft(room, ' ');
  const upserts = heard('conversation.upserted');
  for (const seq of [1_000, 2]) services.chats.markRead(room, 'human', seq);
  expect(upserts).toMatchObject([{ unread: 0, last: record }]);
  expect(upserts[0]).not.toHaveProperty('draft');
  say(room, 'After a mark beyond the end', byBen);
  expect(services.chats.summary(room).unread).toBe(1);
});

test('of a flood the newest thousand lines count, for the owner and a colleague alike', async () => {
  const { services, chat, say, ben, ann } = await testCompany();
  const room = chat([ben], { people: [ann] });
  services.db.tx(() => {
    for (let line = 1; line <= 1100; line++) say(room, 'Hm', { authorId: ben, deliver: false });
  });
  const { seq } = say(room, 'Fire', { authorId: ben, priority: 'important' });
  const counts = () => {
    const { unread, importantUnread } = services.chats.summary(room);
    return [
      { unread, important: importantUnread },
      colleagueUnread(services.db, colleagueChatAccess(services.db, ann, room)!),
    ];
  };
  for (const [read, unread] of [
    [0, 1000],
    [seq - 3, 3],
  ] as const) {
    for (const memberId of ['human', ann]) services.chats.markRead(room, memberId, read);
    expect(counts()).toEqual(Array(2).fill({ unread, important: 1 }));
  }
});

test('the company room cannot be lost, and no other chat passes for it', async () => {
  const { services, chat, ben } = await testCompany();
  expect(() => services.chats.archive(companyRoomId)).toThrow('cannot be archived');
  expect(() => services.chats.remove(companyRoomId)).toThrow('cannot be deleted');
  services.db.run(`UPDATE conversations SET settings = '{}', archived_at = 1`);
  services.chats.ensureCompanyRoom();
  expect(services.chats.get(companyRoomId)?.settings).toEqual({ room: true, defaultRoom: true });
  expect(services.chats.get(companyRoomId)?.archivedAt).toBeUndefined();
  expect(services.chats.update(chat([ben]), { settings: { defaultRoom: true } }, 'human').settings).toEqual({});

  const arrived = markCompanyRoom({ id: companyRoomId, settings: 'broken', archived_at: 5 });
  expect(arrived).toEqual({ id: companyRoomId, settings: '{"room":true,"defaultRoom":true}', archived_at: null });
  expect(markCompanyRoom({ id: 'other', settings: { room: true, defaultRoom: true } }).settings).toEqual({
    room: true,
  });
});
