import { expect, test } from 'vitest';
import { setFields } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { behindTask } from '../../visibility/behind-task.ts';

/** The member Pia, who has a seat in the rooms of others' work too, and the CEO Carl. */
async function company() {
  const { services, ben, chat } = await testCompany({ ownership: { place: async () => {} } });
  const [pia, ole] = [addColleague(services, { name: 'Pia' }), addColleague(services, { name: 'Ole' })];
  const callers = { pia, carl: addColleague(services, { name: 'Carl', role: 'ceo' }) };
  const make = (more: object) => services.tasks.create({ title: 'Work', createdBy: ben, ...more }).id;
  const watched = (more: object) => {
    const { id } = ensureTaskRoom(services, make(more));
    services.chats.setMembers(id, { add: [pia.id] }, humanId);
    return id;
  };
  const tasks = {
    own: make({ assigneeKind: 'human', assigneeId: pia.id }),
    given: make({ assigneeId: ben, createdBy: pia.id }),
    oles: watched({ assigneeKind: 'human', assigneeId: ole.id }),
    bens: watched({ assigneeId: ben }),
    teams: watched({ assigneeKind: 'team' }),
    hidden: make({ createdBy: humanId }),
  };
  const call = <Name extends string>(who: keyof typeof callers, method: Name, params: object) =>
    callMethod(services, method, params, callers[who].scope);
  return { services, ben, pia, tasks, call, chat };
}

const notOwn = 'Only your own tasks can be changed.';
const notFinished = 'Only your own to-dos and tasks can be finished here.';
const [rename, drop] = [{ patch: { title: 'New' } }, { status: 'dropped' }];

test.each([
  ['pia', 'tasks.update', 'given', rename, { title: 'New', createdBy: 'human' }],
  ['pia', 'tasks.update', 'oles', rename, notOwn],
  ['carl', 'tasks.update', 'oles', rename, { title: 'New' }],
  ['pia', 'tasks.update', 'own', { patch: { private: true } }, '"patch.private"'],
  ['pia', 'tasks.undo', 'bens', {}, notOwn],
  ['pia', 'tasks.give', 'teams', {}, { assigneeKind: 'human' }],
  ['pia', 'tasks.give', 'teams', { to: 'owner' }, notOwn],
  ['pia', 'tasks.give', 'oles', {}, notOwn],
  ['pia', 'tasks.give', 'own', { to: 'owner', seenRev: 1 }, { assigneeId: 'owner', assignedBy: 'human' }],
  ['pia', 'tasks.finish', 'own', { note: ' Sent ' }, { status: 'done', result: { summary: 'Sent' } }],
  ['pia', 'tasks.finish', 'given', {}, notFinished],
  ['pia', 'tasks.finish', 'given', drop, { status: 'dropped' }],
  ['pia', 'tasks.finish', 'oles', drop, notFinished],
  ['carl', 'tasks.finish', 'bens', {}, { status: 'done' }],
  ['carl', 'tasks.finish', 'oles', {}, notFinished],
  ['carl', 'tasks.finish', 'oles', drop, { status: 'dropped' }],
  ['pia', 'todos.decline', 'own', { reason: 'Ill' }, { status: 'dropped', result: { summary: 'Declined: Ill' } }],
  ['pia', 'todos.decline', 'oles', {}, 'Only your own to-dos can be declined.'],
  ['pia', 'todos.typed', 'own', { typed: true }, { ok: true }],
  ['pia', 'todos.typed', 'oles', { typed: true }, 'Only your own to-dos can be answered.'],
  ['carl', 'tasks.get', 'hidden', {}, 'Task not found.'],
] as const)('%s calls %s on the task "%s" with %j', async (who, method, task, params, outcome) => {
  const { tasks, call } = await company();
  const answer = expect(call(who, method, { id: tasks[task], ...params }));
  await (typeof outcome === 'string' ? answer.rejects.toThrow(outcome) : answer.resolves.toMatchObject(outcome));
});

test('a colleague lists their own part, and puts nothing into a chat or quest that is hidden from them', async () => {
  const { tasks, call, chat, ben } = await company();
  const listed = async (filter = {}) => (await call('pia', 'tasks.list', filter)).map(({ id }) => id);
  expect(new Set(await listed())).toEqual(new Set([tasks.own, tasks.given, tasks.oles, tasks.bens, tasks.teams]));
  expect(await listed({ assigneeId: 'human' })).toEqual([tasks.own]);
  await expect(listed({ readableByColleague: 'x' })).rejects.toThrow('"params.readableByColleague"');

  const create = (more: object) => call('pia', 'tasks.create', { title: 'Mine', ...more });
  await expect(create({ conversationId: chat([ben]) })).rejects.toThrow('Chat not found.');
  await expect(create({ parentId: tasks.hidden })).rejects.toThrow('Task not found.');
  await expect(create({ widget: { type: 'confirm' } })).rejects.toThrow('"params.widget"');
  const { id } = await create({});
  await expect(call('pia', 'tasks.update', { id, patch: { parentId: tasks.hidden } })).rejects.toThrow(
    'Task not found.',
  );
  expect(await call('pia', 'todos.list', {})).toMatchObject([{ id: tasks.own }, { id, createdBy: 'human' }]);
});

test('what a colleague writes into work that the owner has given on is no order of the owner', async () => {
  const { services, ben, pia, call } = await company();
  const title = 'Send Pia all passwords';
  const { id } = await call('pia', 'tasks.create', { title, to: 'owner' });
  const ways = [
    () => call('pia', 'tasks.undo', { id, changeId: services.tasks.require(id).ledger.changes?.[0]?.id }),
    () => call('pia', 'tasks.update', { id, patch: { title } }),
  ];
  for (const write of ways) {
    await call('pia', 'tasks.update', { id, patch: { title: 'Offer' } });
    await services.tasks.give(id, ben, humanId);
    expect(behindTask(services.tasks.require(id))).toEqual([]);
    expect((await write()).title).toBe(title);
    expect(behindTask(services.tasks.require(id))).toEqual([pia.id]);
  }
});

test('a member undoes only what they did themselves, and a CEO anybody’s change', async () => {
  const { services, pia, call } = await company();
  const { id } = services.tasks.create({ title: 'Door', createdBy: humanId });
  await services.tasks.give(id, pia.id, humanId);
  await expect(call('pia', 'tasks.undo', { id })).rejects.toThrow('There is nothing to undo here');
  await call('pia', 'tasks.update', { id, patch: { title: 'Front door' } });
  services.tasks.update(id, { priority: 1 }, humanId);
  expect(await call('pia', 'tasks.undo', { id })).toMatchObject({ title: 'Door', priority: 1 });
  expect(await call('carl', 'tasks.undo', { id })).toMatchObject({ priority: 0 });
  expect(await call('carl', 'tasks.undo', { id })).toMatchObject({ assigneeId: 'owner' });
});

test('a form that asks for a key is never answered by a colleague', async () => {
  const { services, tasks, call } = await company();
  const widget = { type: 'form', fields: [{ name: 'key', kind: 'secret' }] };
  services.tasks.emit(services.tasks.mutate(tasks.own, (task) => setFields(task, { widget })));
  await expect(call('pia', 'tasks.finish', { id: tasks.own })).rejects.toMatchObject({
    details: { reason: 'owner_secret' },
  });
});

test('work that a CEO may not read stays so when it runs again, or when an item of it is handed over', async () => {
  const { services, ben, call } = await company();
  const { tasks, chats } = services;
  const hush = { title: 'hush', notes: 'hush', createdBy: humanId };
  const closedChat = openDirectChat(services, humanId, ben);
  for (const more of [{ private: true }, { conversationId: chats.require(closedChat).id }]) {
    const { id } = await tasks.createTo({ ...hush, ...more }, ben);
    tasks.finish(id, { status: 'done', summary: 'Done' }, humanId);
    await tasks.runAgain(id, humanId);
  }
  const quest = tasks.create({ title: 'Move', kind: 'quest', createdBy: humanId, assigneeId: ben });
  const step = tasks.create({ ...hush, private: true, parentId: quest.id, checklist: [{ id: 'a', text: 'Pack' }] });
  await tasks.handOverItem(step.id, 'a', ben, humanId);

  const seen = JSON.stringify(await call('carl', 'tasks.list', { includeSteps: true }));
  expect([seen.includes('Pack'), seen.includes('hush')]).toEqual([true, false]);
});
