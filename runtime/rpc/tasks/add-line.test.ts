import { expect, test, vi } from 'vitest';
import { quoteHiddenText } from '../../../common/chats/line-rules.ts';
import { humanId } from '../../../common/ids.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import type { TaskView } from '../../../common/records/task.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { addLinkedPc } from '../../calendar/linked-pc.test-support.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { recordColleagueUpload } from '../../visibility/colleague-uploads.ts';

const file = { id: 'a'.repeat(64), name: 'plan.pdf', mime: 'application/pdf', size: 3, createdAt: 1 } as StoredFile;
const attachments = [{ fileId: file.id }];

async function typing() {
  const company = await testCompany({
    files: { get: (id) => (id === file.id ? file : undefined), path: () => import.meta.filename },
  });
  const { services } = company;
  let calls = 0;
  const addLine = (params: object, scope?: CallerScope) =>
    callMethod(services, 'tasks.addLine', { clientId: `c${calls++}`, ...params }, scope);
  const addOne = async (params: object, scope?: CallerScope) => (await addLine(params, scope)).tasks[0]!;
  return { ...company, addLine, addOne };
}

test('a line without a time goes to an agent, one with a time stays with the person, and a repeat makes nothing new', async () => {
  const { services, addLine, mara, woken } = await typing();
  const request = { text: 'Book a room\nCall Bo in 20 minutes', clientId: 'once', attachments, from: 'phone' };
  const { tasks, failed } = await addLine(request);
  const [work, todo] = tasks as [TaskView, TaskView];
  expect(failed).toEqual([]);
  expect(todo).toMatchObject({ title: 'Call Bo', at: services.clock.now() + 1_200_000, widget: { type: 'confirm' } });
  expect(todo.files).toBeUndefined();
  expect(await services.tasks.placed(work.id)).toMatchObject({
    assigneeId: mara,
    origin: { source: 'phone' },
    files: attachments,
  });
  expect(services.delivery.recover()).toBe(0);
  expect(woken()).toEqual({ Mara: 'task' });

  expect((await addLine(request)).tasks.map(({ id }) => id)).toEqual([work.id, todo.id]);
  expect(services.chats.messages(work.id)).toMatchObject([
    { authorId: 'human', body: 'Book a room', attachments },
    { kind: 'status' },
  ]);
  expect(services.log.problems()).toEqual([]);
});

test('a colleague in another time zone types the hours of their own clocks', async () => {
  const { services, addOne } = await typing();
  services.settings.update({ profile: { timezone: 'Europe/Berlin' } });
  const { id, scope } = addColleague(services, { name: 'Bea' });
  addLinkedPc(services.db, 'beas', { personId: id, caps: { zone: 'America/New_York' } });
  const at = async (text: string) => new Date((await addOne({ text, to: 'me' }, scope)).at ?? 0).toISOString();
  expect(await at('Print flyers 2030-03-04 9:00')).toBe('2030-03-04T14:00:00.000Z');
  expect(await at('Print flyers 2030-03-04')).toBe('2030-03-03T23:00:00.000Z');
});

test('what a reminder asks to be found out goes to an agent, who reads the whole line', async () => {
  const { services, addLine, mara } = await typing();
  const text = 'Remind me in 20 minutes to call the dentist, and find her number in my mail';
  const [todo, work] = (await addLine({ text })).tasks as [TaskView, TaskView];
  expect(todo).toMatchObject({ title: 'Remind me to call the dentist', assigneeKind: 'human' });
  expect(await services.tasks.placed(work.id)).toMatchObject({
    title: 'find her number in my mail',
    notes: text,
    assigneeId: mara,
  });
});

test('a line that the person keeps is their to-do, though an agent could do it', async () => {
  const { addOne, woken } = await typing();
  expect(await addOne({ text: 'Buy milk', to: 'me' })).toMatchObject({ assigneeKind: 'human' });
  expect(woken()).toEqual({});
});

test('what is asked of somebody in a chat with them alone is their to-do, and no agent begins', async () => {
  const { services, addOne, chat, say, mara, ben, woken } = await typing();
  const { id: bea, scope } = addColleague(services, { name: 'Bea' });
  const notices = vi.fn();
  services.bus.on('person.notice', notices);
  const withBea = openDirectChat(services, humanId, bea);
  const [asked, told] = [say(withBea, 'Fetch the parcel'), say(withBea, 'Send me the bill', { authorId: bea })];
  const holder = async (params: object, by?: CallerScope) => {
    const { id } = await addOne({ text: 'Book a room', ...params }, by);
    const { assigneeKind, assigneeId } = services.tasks.require(id);
    return assigneeId ?? assigneeKind;
  };
  const from = { chat: withBea };
  expect(await holder({ from })).toBe(bea);
  expect(notices).toHaveBeenCalledWith(
    expect.objectContaining({ personId: bea, title: expect.stringMatching(/: Book a room$/) }),
  );
  expect(await holder({ text: '', from: { message: asked.id } })).toBe(bea);
  expect(await holder({ from }, scope)).toBe('human');
  expect(await holder({ from, to: 'me' })).toBe(humanId);
  expect(woken()).toEqual({});
  // What she wants of the person is theirs to do or to give.
  expect(await holder({ text: '', from: { message: told.id } })).toBe(mara);
  const group = chat([ben]);
  services.chats.setMembers(group, { add: [bea] }, humanId);
  expect(await holder({ from: { chat: group } })).toBe(mara);
});

test('without AI help a line is a private to-do; long words and lone files get a title', async () => {
  const { services, addOne } = await typing();
  services.settings.update({ day: { aiHelps: false } });
  const long = 'x'.repeat(130);
  expect(await addOne({ text: long })).toMatchObject({
    assigneeKind: 'human',
    private: true,
    title: long.slice(10),
    notes: long,
  });
  // Nobody else would give it its day.
  expect(await addOne({ text: 'Call Bo on Friday' })).toMatchObject({ title: 'Call Bo', at: expect.any(Number) });
  expect(await addOne({ attachments })).toMatchObject({
    title: 'plan.pdf',
    notes: '',
    origin: { source: 'todo-list' },
  });
});

test('a message becomes one task that quotes it', async () => {
  const { services, addOne, chat, say, ben, ann } = await typing();
  const line = say(chat([ben]), 'Fix the roof\nbefore it rains tomorrow 15:00', { authorId: ben });
  const task = await addOne({ from: { message: line.id } });
  expect(task).toMatchObject({
    title: 'Fix the roof',
    notes: 'before it rains tomorrow 15:00',
    origin: { label: 'Chat "Launch · Ben"' },
  });
  expect(services.chats.messages(task.id)[0]?.meta.status).toMatchObject({
    text: line.body,
    details: { quote: { messageId: line.id } },
  });
  expect(services.chats.messages(task.id).filter(({ kind }) => kind === 'text')).toEqual([]);

  const reply = await addOne({ text: 'Call the roofer tomorrow 15:00', from: { message: line.id } });
  const notes = 'Ben wrote:\n> Fix the roof\n> before it rains tomorrow 15:00';
  expect(reply).toMatchObject({ title: 'Call the roofer', at: expect.any(Number), notes });
  expect(services.chats.messages(reply.id).map(({ body }) => body)).toEqual([line.body, 'Call the roofer']);

  const answer = say(line.conversationId, 'Do that, please', { replyTo: line.id });
  const second = await addOne({ from: { message: answer.id } });
  expect(second).toMatchObject({ title: 'Do that, please', notes });

  // Whoever gets it reads the quoted words only if they could read them where they were said.
  const given = async (id: string, to: string) =>
    (await callMethod(services, 'tasks.give', { id, to, note: 'Please' })).notes;
  const hidden = 'Asked in another chat – the words stay there.\n\nFrom the person: Please';
  expect([await given(reply.id, ann), await given(second.id, ann)]).toEqual([hidden, hidden]);
  expect(JSON.stringify(services.tasks.require(reply.id))).not.toContain('before it rains');
  services.clock.advance(1);
  const shared = say(chat([ben], { people: [ann] }), 'Paint the door', { authorId: ben });
  const open = await addOne({ text: 'Buy paint tomorrow 15:00', from: { message: shared.id } });
  expect(await given(open.id, ann)).toContain('> Paint the door');
});

test('of two quotes in its notes, a task hides the one that its readers cannot see, also in a quest they share', async () => {
  const { services, addOne, chat, say, ben, ann } = await typing();
  const secret = say(chat([ben]), 'Fire Bo', { authorId: ben });
  const quest = services.tasks.create({ title: 'Fair', kind: 'quest', createdBy: humanId, assigneeId: ben });
  const of = { text: 'Do it tomorrow 15:00', from: { message: secret.id } };
  const inQuest = await addOne({ ...of, quest: quest.id });
  const alone = await addOne(of);
  const own = 'Ann wrote:\n> Paint the door';
  services.tasks.update(alone.id, { notes: `${own}\n\n${alone.notes}` }, humanId);
  const notesOf = (id: string) => services.tasks.require(id).notes;
  expect(notesOf(inQuest.id)).toContain('> Fire Bo');

  services.chats.setMembers(quest.id, { add: [ann] }, humanId);
  await callMethod(services, 'tasks.give', { id: alone.id, to: ann });
  const later = await addOne({ ...of, quest: quest.id });
  expect([inQuest.id, alone.id, later.id].map(notesOf)).toEqual([
    quoteHiddenText,
    `${own}\n\n${quoteHiddenText}`,
    quoteHiddenText,
  ]);
});

test('a quote that somebody may not read reaches them by no move, undo or earlier wording', async () => {
  const { services, addOne, chat, say, ben, ann } = await typing();
  const { tasks } = services;
  const secret = say(chat([ben]), 'Fire Bo', { authorId: ben });
  const quest = tasks.create({ title: 'Fair', kind: 'quest', createdBy: humanId, assigneeId: ben }).id;
  const add = async (more = {}) =>
    (await addOne({ text: 'Do it tomorrow 15:00', from: { message: secret.id }, ...more })).id;
  const [moved, back, edited] = [await add(), await add({ quest }), await add()];
  tasks.update(back, { parentId: null }, humanId);
  ensureTaskRoom(services, quest);
  services.chats.setMembers(quest, { add: [ann] }, humanId);
  tasks.update(edited, { notes: `${tasks.require(edited).notes}\n\nSoon` }, humanId);

  const told: TaskView[] = [];
  services.bus.on('task.upserted', (task) => told.push(task));
  tasks.update(moved, { parentId: quest }, humanId);
  await callMethod(services, 'tasks.undo', { id: back });
  await callMethod(services, 'tasks.give', { id: edited, to: ann });
  expect(tasks.require(back).parentId).toBe(quest);
  expect(JSON.stringify([told, ...[moved, back, edited].map((id) => tasks.require(id))])).not.toContain('Fire Bo');
});

test('one line that fails does not stop the others, and comes back as it was typed', async () => {
  const { services, addLine } = await typing();
  services.db.run(
    "CREATE TRIGGER fails BEFORE INSERT ON tasks WHEN NEW.title = 'B' BEGIN SELECT RAISE(FAIL, 'no'); END",
  );
  expect(await addLine({ text: 'A\nB\nC', slotAt: 5 })).toMatchObject({
    tasks: [{ title: 'A' }, { title: 'C' }],
    failed: ['B'],
    why: 'Something went wrong. It was logged.',
  });
  expect((await addLine({ text: 'A\nB tomorrow 15:00' })).failed).toEqual(['B tomorrow 15:00']);
});

test('refusals', async () => {
  const { addLine } = await typing();
  for (const [params, message] of [
    [{ text: ' \n' }, 'Type what should be done.'],
    [{ text: 'A', quest: 'task_gone' }, 'Quest not found.'],
    [{ from: 'desk' }, 'one of phone, float.'],
    [{ from: { chat: 'x', message: 'y' } }, 'one of phone, float, { chat } or { message }'],
    [{ from: {} }, '"message": expected an id'],
    [{ from: { chat: 'ch_gone' } }, 'Chat not found.'],
  ] as const) {
    await expect(addLine(params)).rejects.toThrow(message);
  }
});

test('a colleague adds lines in their own name, from what is theirs to see', async () => {
  const { services, addLine, addOne, chat, say, ben } = await typing();
  const { id, scope } = addColleague(services, { name: 'Bea', scopes: { assignAgents: false } });
  const [joined, closed] = [chat([ben]), chat([ben])];
  const before = say(joined, 'Before she came');
  services.clock.advance(1);
  services.chats.setMembers(joined, { add: [id] }, 'human');
  const owners = await addOne({ text: 'Mine', slotAt: 5, clientId: 'same' });
  for (const [params, message] of [
    [{ from: { chat: closed } }, 'Chat not found.'],
    [{ from: { message: before.id } }, 'Message not found.'],
    [{ quest: owners.id }, 'Task not found.'],
    [{ attachments }, 'files you uploaded'],
    [{ to: ben }, 'expected one of me'],
    [{ priority: 1 }, 'one of text, clientId, attachments, quest, slotAt, picked, dropped, to, from'],
  ] as const) {
    await expect(addLine({ text: 'A', ...params }, scope)).rejects.toThrow(message);
  }

  recordColleagueUpload(services.db, id, '', { ...file, name: 'hers.pdf' });
  const hers = await addOne({ text: 'Hers', clientId: 'same', attachments, from: { chat: joined } }, scope);
  expect(hers).toMatchObject({ title: 'Hers', createdBy: 'human', files: [{ name: 'hers.pdf' }] });
  expect(services.tasks.get(hers.id)).toMatchObject({ assigneeKind: 'human', assigneeId: id, createdBy: id });
  expect(services.log.problems()).toEqual([]);
});
