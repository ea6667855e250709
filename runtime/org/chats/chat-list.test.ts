import { expect, test } from 'vitest';
import { companyRoomId } from '../../../common/ids.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { TasksRepo } from '../../tasks/store/tasks-repo.ts';
import { markCompanyRoom } from './chat-settings.ts';

test("the list shows the person's own chats, pinned first, then by their last line that was not quiet", async () => {
  const { s, chat, say, ben, ida } = await testCompany();
  const [pinned, older, newer, archived] = [
    chat([ben]),
    chat([ben]),
    chat([ida], { title: 'Büro' }),
    chat([ben]),
  ] as const;
  const team = chat([ben], { humans: false });
  new TasksRepo(s.db).insert(sampleTask('task1'));
  chat([ben], { id: 'task1' });
  s.chats.update(pinned, { pinned: true }, 'human');
  s.chats.archive(archived);
  for (const [room, silent] of [
    [older, false],
    [newer, false],
    [older, true],
  ] as const) {
    s.clock.advance(1);
    say(room, 'Hi', { silent });
  }
  const ids = (options?: object) => s.chats.list(options).map(({ id }) => id);
  expect(ids()).toEqual([pinned, newer, older]);
  expect(ids({ includeHidden: true }).slice(3)).toEqual([team, archived, companyRoomId]);
  expect(s.chats.list({ threads: true }).filter(({ task }) => task)).toMatchObject([{ id: 'task1' }]);
  expect([ids({ search: 'buero ida' }), ids({ forMember: ida })]).toEqual([[newer], [newer]]);
});

test('a summary counts what the owner has not read, and shows the last line worth showing', async () => {
  const { s, chat, say, heard, ben, ida } = await testCompany();
  const room = chat([ben]);
  const tasks = new TasksRepo(s.db);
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
  for (const taskId of ['mine', 'theirs']) s.chats.status(room, { type: 'task_done', text: 'Done' }, { taskId });
  s.chats.saveDraft(room, 'Half a thought');
  expect(s.chats.summary(room)).toMatchObject({
    unread: 3,
    importantUnread: 1,
    openTasks: 1,
    last,
    draft: 'Half a thought',
  });
  expect(s.chats.list()).toEqual([s.chats.summary(room)]);

  const record = say(room, 'Call', { authorId: 'system', kind: 'status', meta: { call: { id: 'call1', lines: [] } } });
  s.chats.saveDraft(room, ' ');
  const upserts = heard('conversation.upserted');
  for (const seq of [1_000, 2]) s.chats.markRead(room, 'human', seq);
  expect(upserts).toMatchObject([{ unread: 0, last: record }]);
  expect(upserts[0]).not.toHaveProperty('draft');
  say(room, 'After a mark beyond the end', byBen);
  expect(s.chats.summary(room).unread).toBe(1);
});

test('the company room cannot be lost, and no other chat passes for it', async () => {
  const { s, chat, ben } = await testCompany();
  expect(() => s.chats.archive(companyRoomId)).toThrow('cannot be archived');
  expect(() => s.chats.remove(companyRoomId)).toThrow('cannot be deleted');
  s.db.run(`UPDATE conversations SET settings = '{}', archived_at = 1`);
  s.chats.ensureCompanyRoom();
  expect(s.chats.get(companyRoomId)?.settings).toEqual({ room: true, defaultRoom: true });
  expect(s.chats.get(companyRoomId)?.archivedAt).toBeUndefined();
  expect(s.chats.update(chat([ben]), { settings: { defaultRoom: true } }, 'human').settings).toEqual({});

  const arrived = markCompanyRoom({ id: companyRoomId, settings: 'broken', archived_at: 5 });
  expect(arrived).toEqual({ id: companyRoomId, settings: '{"room":true,"defaultRoom":true}', archived_at: null });
  expect(markCompanyRoom({ id: 'other', settings: { room: true, defaultRoom: true } }).settings).toEqual({
    room: true,
  });
});
