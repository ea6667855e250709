import { expect, test } from 'vitest';
import { setFields } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { Task } from '../../../../common/records/task.ts';
import { trackedFields } from '../../../../common/records/task-ledger.ts';
import { canUndo } from '../../../../common/tasks/changes.ts';
import { giversOf } from '../../../../common/tasks/task-state.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { taskChanges } from '../../../../tests/support/task-changes.ts';
import { refusalOf, testWork } from '../../../../tests/support/test-work.ts';
import { blockFilesOf, saveBlockFiles } from '../../../org/chats/files/block-files.ts';
import { followUpWaits } from '../../watch/due/follow-up-waits.ts';

const tracked = (task: Task) => trackedFields.map((field) => task[field]);

test('undo walks back through every kind of change to exactly what was', async () => {
  const { services, tasks, add, done, ben, ida } = await testWork();
  const quest = add('Quest', ben, { kind: 'quest' });
  const id = add('Offer', ben, { minutes: 20 });
  const changes = [
    () => tasks.update(id, { title: 'Big offer', priority: 2, doneWhen: 'sent' }, ben),
    () => tasks.update(id, { at: services.clock.now() + 0.5, minutes: null }, ben),
    () => tasks.update(id, { parentId: quest }, ben),
    () => tasks.update(id, { status: 'waiting', waitingOn: { on: 'outside', why: 'mail' } }, ben),
    () => tasks.give(id, ida, ben),
    () => done(id, ida),
    () => tasks.update(id, { status: 'open' }, humanId),
  ];
  const states = [];
  for (const change of changes) {
    states.push(tracked(tasks.require(id)));
    services.clock.advance(1000);
    await change();
  }
  for (const state of states.toReversed()) expect(tracked(tasks.undo(id, humanId))).toEqual(state);
  expect(() => tasks.undo(id, humanId)).toThrow('nothing to undo');
  expect(tasks.require(id).ledger.facts).toContain('Undone by the person: it was given to someone else.');
  expect(services.log.problems()).toEqual([]);
});

type Patch = ParamsOf<'tasks.update'>['patch'];

test('whatever a page changes goes back as a whole, and nothing before it', async () => {
  const { services, tasks, add, ben } = await testWork();
  const [first, quest] = [add('First'), add('Quest', ben, { kind: 'quest' })];
  const at = services.clock.now() + dayMs;
  const ids: Partial<Patch> = { dependsOn: [first], parentId: quest };
  // The place in a list and the state have ways back of their own.
  const { sort: _, status: __, ...changes } = taskChanges;
  const stateOf = ({ rev, updatedAt, ledger, ...task }: Task) => ({ ...task, plan: ledger.plan ?? [] });
  for (const [name, [sample]] of Object.entries(changes)) {
    const value = ids[name as keyof Patch] ?? sample;
    const id = add('Offer', undefined, { at: at - 1, plan: ['Write'] });
    tasks.update(id, { at }, humanId);
    const before = stateOf(tasks.require(id));
    tasks.update(id, { [name]: value }, humanId);
    expect(stateOf(tasks.require(id)), name).not.toEqual(before);
    tasks.undo(id, humanId);
    expect(stateOf(tasks.require(id)), name).toEqual(before);
  }
});

test('a change that has no undo keeps an earlier one from being taken for it', async () => {
  const { services, tasks, add, ben } = await testWork();
  const finals = [
    (id: string) => tasks.update(id, { notes: 'Long '.repeat(5000) }, humanId),
    (id: string) => tasks.pause(id, humanId),
  ];
  for (const change of finals) {
    const id = add('Offer', ben);
    tasks.update(id, { at: services.clock.now() + dayMs }, humanId);
    change(id);
    expect(canUndo(tasks.require(id), services.clock.now())).toBe(false);
    expect(() => tasks.undo(id, humanId)).toThrow('nothing to undo');
  }
});

test('a reminder that was to repeat no more repeats again', async () => {
  const { services, tasks, add } = await testWork();
  const id = add('Water the plants', undefined, { at: services.clock.now() + dayMs });
  const { widget, at } = tasks.changeWidget(id, { type: 'timer', repeat: 'daily', by: humanId });
  tasks.stopRepeating(id, humanId);
  expect(tasks.undo(id, humanId)).toMatchObject({ status: 'open', widget, at });
  expect(tasks.undo(id, humanId).widget).toBeUndefined();
});

test('an earlier change can be undone until a later one touches its fields, for a day and ten changes', async () => {
  const { services, tasks, add } = await testWork();
  const id = add('One');
  const change = (patch: Parameters<typeof tasks.update>[1]) => tasks.update(id, patch, humanId).ledger.changes ?? [];
  expect(change({ sort: 3 })).toEqual([]);
  change({ title: 'Two' });
  change({ priority: 1 });
  const [title, priority] = change({ title: 'Three' });

  expect(await refusalOf(() => tasks.undo(id, humanId, title!.id))).toMatchObject({ details: { field: 'title' } });
  expect(tasks.undo(id, humanId, priority!.id)).toMatchObject({ title: 'Three', priority: 0 });
  for (let n = 1; n <= 10; n++) change({ minutes: n });
  expect(tasks.require(id).ledger.changes).toHaveLength(10);
  services.clock.advance(dayMs);
  expect(() => tasks.undo(id, humanId)).toThrow('nothing to undo');
});

test("the runtime's own writes do not stand in the way of an undo", async () => {
  const { services, tasks, add, done, ben } = await testWork();
  services.settings.update({ profile: { timezone: 'Europe/Berlin' } });
  const checked = add('Checked', ben);
  done(checked, ben);
  tasks.mutate(checked, ({ result }) => setFields(result!, { verification: 'verified', verificationNote: 'Seen' }));

  const followedUp = add('Followed up', ben);
  tasks.update(followedUp, { status: 'waiting', waitingOn: { on: 'outside', why: 'mail' } }, ben);
  followUpWaits(services);
  services.clock.advance(dayMs - 1);
  followUpWaits(services);
  expect(tasks.require(followedUp).waitingOn).toMatchObject({ until: expect.any(Number), followedUp: true });

  const [narrowed, first, second] = [add('Narrowed', ben), add('First', ben), add('Second', ben)];
  tasks.update(narrowed, { dependsOn: [first, second] }, ben);
  done(first, ben);

  for (const id of [checked, followedUp, narrowed]) expect(tasks.undo(id, humanId).status).toBe('open');
});

test('undoing a give wakes the old owner and takes the work from the other', async () => {
  const { tasks, add, takeWakes, ben, ida } = await testWork();
  const id = add('Offer', ben);
  await tasks.give(id, ida, humanId);
  expect(tasks.undo(id, humanId).assigneeId).toBe(ben);
  expect(takeWakes(ida)).toEqual([]);
  expect(takeWakes(ben)).toMatchObject([{ reason: 'task', taskId: id }]);
});

test('who gave a task on by mistake is no longer among its givers', async () => {
  const { tasks, add, done, heard, ben, ida, mara, ann } = await testWork();
  const told = heard('person.notice');
  const id = add('Offer', ben, { createdBy: mara });
  const before = tasks.require(id);
  await tasks.give(id, ida, ann);
  tasks.undo(id, ann);
  expect(giversOf(tasks.require(id))).toEqual(giversOf(before));
  done(id, ben);
  expect(told).toEqual([]);
});

test('undo never puts a to-do back into a quest that is gone, nor turns a filled quest into a to-do', async () => {
  const { tasks, add, ben } = await testWork();
  const quest = add('Quest', ben, { kind: 'quest' });
  const id = add('Step', ben, { parentId: quest });
  tasks.update(id, { parentId: null }, ben);
  tasks.remove(quest, humanId);
  expect(() => tasks.undo(id, humanId)).toThrow('Quest not found.');

  tasks.update(id, { kind: 'quest' }, ben);
  add('Inner', ben, { parentId: id });
  expect(() => tasks.undo(id, humanId)).toThrow('This quest holds to-dos');
});

test('a to-do that is removed and brought back still has the files that the person put into its mini-app', async () => {
  const { services, tasks, add, drop } = await testWork();
  const id = add('Sign here', undefined, { widget: { type: 'app', messageId: 'msg_1', index: 0 } });
  const files = { ids: ['a'.repeat(64)], bytes: 9 };
  saveBlockFiles(services, 'msg_1', 0, files);
  drop(id, humanId);
  tasks.undo(id, humanId);
  expect(blockFilesOf(services, 'msg_1', 0)).toEqual(files);
  tasks.remove(id, humanId);
  expect(blockFilesOf(services, 'msg_1', 0).ids).toEqual([]);
});

test('what waited on a task waits again once its drop is undone, also when it was begun', async () => {
  const { services, tasks, add, drop, takeWakes, ben, ida } = await testWork();
  const [first, second] = [add('First'), add('Second')];
  const [next, both, begun] = [add('Next', ben), add('Both', ben), add('Begun', ida)];
  const before = (id: string) => tasks.require(id).waitingOn?.ids;
  tasks.update(next, { dependsOn: [first] }, humanId);
  tasks.update(both, { status: 'waiting', waitingOn: { on: 'task', ids: [first, second], why: 'After' } }, humanId);
  tasks.update(begun, { dependsOn: [first] }, humanId);
  takeWakes(ben);
  drop(first, humanId);
  expect([next, both, begun].map(before)).toEqual([undefined, [second], undefined]);
  services.clock.advance(1000);
  tasks.emit(tasks.mutate(begun, ({ ledger }, now) => setFields(ledger, { movedAt: now })));
  tasks.undo(first, humanId);
  expect([next, both, begun].map((id) => before(id)?.toSorted())).toEqual([
    [first],
    [first, second].toSorted(),
    [first],
  ]);
  expect(takeWakes(ben)).toEqual([]);
  drop(first, humanId);
  expect(tasks.require(next).status).toBe('open');
});
