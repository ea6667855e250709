import { expect, test, vi } from 'vitest';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { type TestCompany, testCompany } from '../../../tests/support/test-company.ts';
import { MediaRepo } from '../../media/media-repo.ts';
import { FileRepo } from '../../media/store/file-repo.ts';
import { TasksRepo } from '../../tasks/store/tasks-repo.ts';
import { ceoSeesChat } from '../../visibility/ceo-chats.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import type { NewLine } from './lines/send-line.ts';
import { removeChat } from './remove-chat.ts';
import { finishRemovals, removeInSteps } from './remove-in-steps.ts';

const fileId = (digit: number) => String(digit).repeat(64);
const attachment = (digit: number) => ({ fileId: fileId(digit), name: 'a.png', mime: 'image/png', size: 1 });
const fileBlock = (digit: number) => `\`\`\`ui\n{"type":"file","path":"a","fileId":"${fileId(digit)}"}\n\`\`\``;

function transcript({ services }: TestCompany, chatId: string): string[] {
  return services.chats.messages(chatId).map(({ seq, body }) => `${seq} ${body}`);
}

/** A company whose file store and task service record what they are asked. */
async function companyWithWork() {
  const reclaim = vi.fn<(ids: string[]) => void>();
  const finish = vi.fn((id) => {
    const task = repo.get(id) as TaskView;
    company.services.bus.emit('task.upserted', task);
    return task;
  });
  const company = await testCompany({
    files: { reclaim },
    tasks: { finish, get: (id): TaskView | undefined => repo.get(id) as TaskView },
  });
  const repo = new TasksRepo(company.services.db);
  const appTodo = (id: string, messageId: string, more?: Partial<Task>) =>
    repo.insert(sampleTask(id, { messageId, widget: { type: 'app', messageId, index: 0 }, ...more }));
  return { ...company, repo, appTodo, finish, reclaimed: () => reclaim.mock.calls.flat(2).sort() };
}

test('only its author edits a line; the other agents are told, and nobody wakes', async () => {
  const company = await testCompany();
  const { services, chat, say, woken, ben } = company;
  const room = chat([ben]);
  const own = say(room, 'Helo', { deliver: false, marks: { dictated: [{ start: 0, end: 4 }] } });
  const bens = say(room, 'Hi', { authorId: ben });
  const streaming = services.chats.postAgentMessage(room, ben, undefined, { body: '…', state: 'streaming' });
  expect(() => services.chats.edit(bens.id, 'No', 'human')).toThrow('Only your own messages can be edited.');
  expect(() => services.chats.edit(own.id, 'No', ben)).toThrow('Only the author can edit this message.');
  expect(() => services.chats.edit(streaming.id, 'No', ben)).toThrow('This message is still being written.');

  expect(services.chats.edit(own.id, 'Helo', 'human')).toEqual(own);
  expect(services.chats.edit(own.id, 'Hello', 'human')).toEqual({
    ...own,
    body: 'Hello',
    meta: {},
    editedAt: services.clock.now(),
  });
  services.chats.edit(bens.id, 'https://a.example/?token=s3cret', ben);
  expect(transcript(company, room)).toEqual([
    '1 Hello',
    '2 https://a.example/?token=hidden',
    '3 …',
    '4 Message #1 was edited',
  ]);
  expect(woken()).toEqual({});
});

test("a person's deleted line leaves a tombstone in its place, an agent's only a note", async () => {
  const company = await testCompany();
  const { services, chat, say, ben, ida } = company;
  const room = chat([ben, ida]);
  const [own, takenBack, cleared] = ['human', ben, ben].map((authorId) => say(room, 'Oops', { authorId }).id);
  expect(() => services.chats.removeMessage(own!, ben)).toThrow('Only the author can delete this message.');
  services.chats.removeMessage(own!, 'human');
  services.chats.removeMessage(takenBack!, ben);
  services.chats.removeMessage(cleared!, 'human');
  expect(transcript(company, room)).toEqual([
    '1 Message deleted',
    '4 Message #1 was deleted',
    '5 Message #2 was deleted',
  ]);
});

test('a deleted line takes its block state, its files and its mini-app to-dos along', async () => {
  const { services, chat, say, ben, repo, appTodo, finish, reclaimed } = await companyWithWork();
  const { id } = say(chat([ben]), fileBlock(1), { attachments: [attachment(2)] });
  appTodo('open', id);
  appTodo('done', id, { status: 'done' });
  repo.insert(sampleTask('ask', { messageId: id, widget: { type: 'choice' } }));
  for (const key of [`${id}:0`, 'msg_other:0']) services.kv.set('block_state', key, 1, 1);

  services.chats.removeMessage(id, 'human');
  expect(finish.mock.calls).toEqual([
    ['open', { status: 'dropped', summary: 'Its message was deleted', quiet: true }, 'human'],
  ]);
  expect(services.kv.list('block_state').map(({ key }) => key)).toEqual(['msg_other:0']);
  expect(reclaimed()).toEqual([fileId(1), fileId(2)]);
});

test('a deleted chat gives up its files and frees its sub-chats and its tasks', async () => {
  const { services, chat, say, heard, ben, repo, appTodo, finish, reclaimed } = await companyWithWork();
  const room = chat([ben], { settings: { image: fileId(1) } });
  const { spaceId } = services.chats.require(room);
  const sub = chat([ben], { settings: { parentId: room } });
  const { id } = say(room, fileBlock(2), { attachments: [attachment(3), attachment(6)] });
  services.chats.saveDraft(room, '', { attachments: [attachment(4)] });
  services.kv.set('app_files', `${id}:0`, { ids: [fileId(5)], bytes: 1 }, 1);
  services.kv.set('files.reclaim', fileId(6), {}, 1);
  const media = { name: 'a.png', mime: 'image/png' };
  new FileRepo(services.db).insert({ ...media, id: fileId(9), size: 1, createdAt: 1 });
  new MediaRepo(services.db).insert({ ...media, fileId: fileId(9), conversationId: room, kind: 'image' }, 1);
  services.kv.set('block_state', `${id}:0`, 1, 1);
  appTodo('app', id, { conversationId: room });
  repo.insert(sampleTask('work', { conversationId: room, messageId: id, assigneeId: ben }));
  services.wakes.wake({ wokenBy: ownersWords, agentId: ben, reason: 'task', conversationId: room, taskId: 'work' });
  const reminder = { ownerId: ben, kind: 'reminder', title: 'Look', spec: { everyMs: dayMs } } as const;
  services.scheduler.create({ ...reminder, conversationId: room, taskId: 'work' });
  services.scheduler.create({ ...reminder, kind: 'message', title: 'Bye', conversationId: room });
  const [tasks, removed, schedules] = [
    heard('task.upserted'),
    heard('conversation.removed'),
    heard('schedule.upserted'),
  ];

  services.chats.remove(room);
  expect(services.scheduler.list().map(({ title }) => title)).toEqual(['Look']);
  expect([removed, services.chats.message(id), services.chats.get(sub)?.settings]).toEqual([
    [{ id: room }],
    undefined,
    {},
  ]);
  expect(reclaimed()).toEqual([1, 2, 3, 4, 5, 9].map(fileId));
  expect([...services.kv.list('app_files'), ...services.kv.list('block_state')]).toEqual([]);
  expect(tasks.map((task) => [task.id, task.rev, task.spaceId, task.conversationId])).toEqual([
    ['app', 1, spaceId, undefined],
    ['work', 1, spaceId, undefined],
  ]);
  expect(finish.mock.calls).toEqual([
    ['app', { status: 'dropped', summary: 'Its chat was deleted', quiet: true }, 'system'],
  ]);
  expect(services.wakes.list(ben).find(({ taskId }) => taskId === 'work')).not.toHaveProperty('conversationId');
  expect(schedules.map(({ title, conversationId }) => [title, conversationId])).toEqual([['Look', undefined]]);
});

test.each<[string, { line?: Partial<NewLine>; task?: Partial<Task>; humans?: boolean }, string | undefined]>([
  ['an important line', { line: { priority: 'important' } }, 'Unarchived: important message from Ben'],
  ['a mention', { line: { body: '@CEO' } }, 'Unarchived: Ben mentioned you'],
  ['a plain line', { line: {} }, undefined],
  ['an important line among agents', { line: { priority: 'important' }, humans: false }, undefined],
  ['a to-do', { task: {} }, 'Unarchived: a to-do for you'],
  ['an approval', { task: { widget: { accessRequestId: 'r1' } } }, 'Unarchived: an approval for you'],
  ['a to-do from before', { task: { createdAt: 1 } }, undefined],
  ["the owner's own to-do", { task: { createdBy: 'human' } }, undefined],
])('an archived chat and %s', async (_, { line, task, humans }, expected) => {
  const { services, chat, say, ben } = await testCompany();
  const room = chat([ben], { humans });
  services.chats.archive(room);
  if (line) say(room, 'News', { authorId: ben, ...line });
  else
    services.tasks.emit(
      sampleTask('t', { conversationId: room, createdBy: ben, createdAt: services.clock.now(), ...task }),
    );
  expect(services.chats.messages(room).find(({ kind }) => kind === 'status')?.body).toBe(expected);
  expect(services.chats.get(room)?.archivedAt === undefined).toBe(expected !== undefined);
});

test('a long chat is whole until it is gone, and a start finishes what a kill cut off', async () => {
  const { services, chat, say, ben } = await testCompany();
  const { chats, kv, db } = services;
  const [long, early, late, other] = [chat([ben]), chat([ben]), chat([ben]), chat([ben])];
  for (let n = 0; n < 401; n++) for (const room of [long, early, late]) say(room, `Plan ${n}`, { deliver: false });
  say(other, 'Plan B', { deliver: false });
  chats.saveDraft(long, 'Later');
  const seen: unknown[] = [];
  services.bus.on('conversation.removed', ({ id }) => {
    seen.push([id, chats.get(id), chats.list({ includeHidden: true }).some((one) => one.id === id), chats.members(id)]);
  });

  const removal = removeInSteps(services, chats.require(long));
  expect(chats.messages(long, { limit: 500 })).toHaveLength(401);
  await removal;
  expect(seen).toEqual([[long, undefined, false, []]]);

  // Killed while its words left the search, and while its lines were deleted.
  for (const room of [early, late]) kv.set('chats.removing', room, true, 1);
  for (const room of [early, late]) chats.messageStore.unindexAfter(room, 0, room === early ? 200 : 500);
  removeChat(services, chats.require(late), { linesLater: true });
  chats.messageStore.deleteSome(late, 200);
  expect([chats.get(late), ceoSeesChat(db, late)]).toEqual([undefined, false]);
  await finishRemovals(services);

  const left = db.all('SELECT id FROM conversations WHERE id IN (?, ?, ?)', [long, early, late]);
  expect([left, kv.list('chats.removing'), db.all('PRAGMA foreign_key_check')]).toEqual([[], [], []]);
  expect(chats.search('plan').map(({ message }) => message.conversationId)).toEqual([other]);
});
