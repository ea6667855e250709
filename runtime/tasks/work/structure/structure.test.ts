import { expect, test } from 'vitest';
import { setFields } from '../../../../common/columns.ts';
import { humanId, systemId } from '../../../../common/ids.ts';
import { testWork } from '../../../../tests/support/test-work.ts';
import { ensureTaskRoom } from '../../../org/task-rooms/task-room.ts';
import { releaseStuckWait } from './release-dependents.ts';

test('work waits until all before it has ended; then an agent gets one wake and a person a notice', async () => {
  const { services, tasks, add, done, drop, lines, takeWakes, takeNotices, ben, ida } = await testWork();
  const [text, photo] = [add('Text', ida), add('Photo', ida)];
  const both = add('Layout', ben, { dependsOn: [text, photo, text] });
  const one = add('Crop', ben, { dependsOn: [photo] });
  const mine = add('Approve', undefined, { dependsOn: [photo] });
  const elsewhere = add('Print', ben, { dependsOn: [photo], waitingOn: { on: 'outside', why: 'paper' } });
  expect(tasks.require(both).waitingOn).toMatchObject({ on: 'task', ids: [text, photo], why: 'After: Text, Photo' });

  drop(text, humanId);
  expect(tasks.require(both).waitingOn?.ids).toEqual([photo]);
  expect(takeWakes(ben)).toEqual([]);

  done(photo, humanId, 'Taken');
  const list = `"Layout" (${both}), "Crop" (${one})`;
  expect(takeWakes(ben)).toMatchObject([
    {
      reason: 'child',
      note: `"Photo", which 2 of my tasks waited on, is done: Taken. Nothing else is ahead of them: ${list}.`,
    },
  ]);
  expect(takeNotices()).toMatchObject([
    { kind: 'todo', title: 'Ready: Approve', body: '"Photo": Taken', taskId: mine },
  ]);
  expect(lines(both)).toEqual(['Ready: Layout']);
  expect(tasks.require(elsewhere)).toMatchObject({ waitingOn: { on: 'outside' }, dependsOn: [photo] });
  expect(services.log.problems()).toEqual([]);
});

test('news of what a task waited on is gone once its owner has finished the task', async () => {
  const { add, done, takeWakes, ben, ida } = await testWork();
  const photo = add('Photo', ida);
  const layout = add('Layout', ben, { dependsOn: [photo] });
  takeWakes(ben);
  done(photo, ida);
  done(layout, ben);
  expect(takeWakes(ben)).toEqual([]);
});

test('what people answered and noted just before an agent finished its quest still reaches it', async () => {
  const { services, tasks, add, done, takeWakes, ben } = await testWork();
  const quest = add('Party', ben, { kind: 'quest' });
  const forOwner = { parentId: quest, createdBy: ben };
  const widget = { type: 'choice', question: 'Which colour?', options: ['Red', 'Blue'] };
  const conversationId = ensureTaskRoom(services, quest, ben).id;
  const [ask, todo] = [
    add('Colour', undefined, { ...forOwner, widget, conversationId }),
    add('Hall', undefined, forOwner),
  ];
  takeWakes(ben);
  tasks.answer({ taskId: ask, answer: { choice: 'Red' }, by: humanId });
  done(todo, humanId, 'Booked, but who pays?');
  done(quest, ben);
  expect(takeWakes(ben)).toMatchObject([{ reason: 'message', note: expect.stringContaining('who pays?') }]);
});

test('what waited for a to-do of a quest waits again when the quest is open again', async () => {
  const { tasks, add, drop, ben } = await testWork();
  const quest = add('Party', undefined, { kind: 'quest' });
  const hall = add('Hall', undefined, { parentId: quest });
  const [print, sing] = [
    add('Print', ben, { dependsOn: [hall] }),
    add('Sing', ben, { dependsOn: [hall, add('Learn')] }),
  ];
  const waits = () => [print, sing].map((id) => tasks.require(id).waitingOn?.ids?.includes(hall));
  drop(quest, humanId);
  expect(waits()).toEqual([undefined, false]);
  tasks.undo(quest, humanId);
  expect(waits()).toEqual([true, true]);
});

test('a quest that waited for a person waits again when they take back that their to-do is done', async () => {
  const { tasks, add, done, ben } = await testWork();
  const quest = add('Party', ben, { kind: 'quest' });
  const hall = add('Hall', undefined, { parentId: quest });
  tasks.update(quest, { status: 'waiting', waitingOn: { on: 'who', who: humanId, why: 'the hall' } }, ben);
  const after = (act: () => unknown) => {
    act();
    return tasks.require(quest).status;
  };
  const [finish, undo] = [() => done(hall, humanId), () => tasks.undo(hall, humanId)];
  expect([finish, undo, finish].map(after)).toEqual(['open', 'waiting', 'open']);
});

test('a colleague whose work waits on "Only me" work learns neither its title nor its result', async () => {
  const { services, tasks, add, done, heard, ann } = await testWork();
  services.people.save({ id: ann, name: 'Ann', scopes: { spaces: 'all' } });
  const told = heard('person.notice');
  const mine = add('See the doctor', undefined, { private: true });
  const own = add('Rest', undefined, { dependsOn: [mine] });
  const anns = add('Take over', ann, { assigneeKind: 'human', dependsOn: [mine] });
  expect([own, anns].map((id) => tasks.require(id).waitingOn?.why)).toEqual([
    'After: See the doctor',
    `After: ${mine}`,
  ]);
  done(mine, humanId, 'All is well');
  expect(told.at(-1)).toMatchObject({ title: 'Ready: Take over', body: 'Nothing else is ahead of it.' });
});

test('dropping the dependencies opens a task, and a release that was missed is made up for', async () => {
  const { services, tasks, add, takeWakes, ben } = await testWork();
  const first = add('First');
  const [freed, stuck] = [add('Freed', ben, { dependsOn: [first] }), add('Stuck', ben, { dependsOn: [first] })];
  expect(tasks.update(freed, { dependsOn: [] }, ben).status).toBe('open');

  expect(releaseStuckWait(services, tasks.require(stuck))).toBe(false);
  tasks.emit(tasks.mutate(first, (draft) => setFields(draft, { status: 'done' })));
  expect(releaseStuckWait(services, tasks.require(stuck))).toBe(true);
  expect(takeWakes(ben)).toMatchObject([{ reason: 'child', taskId: stuck }]);
});

test('a quest ends its open to-dos quietly, and reopening brings those back as they were', async () => {
  const { tasks, add, done, drop, lines, takeWakes, ben, mara } = await testWork();
  const quest = add('Fair', mara, { kind: 'quest' });
  const step = (title: string, dependsOn?: string[]) =>
    add(title, ben, { parentId: quest, createdBy: mara, dependsOn });
  const [stand, flyer] = [step('Stand'), step('Flyer')];
  const build = step('Build', [stand]);
  const { waitingOn } = tasks.require(build);
  drop(flyer, mara);

  expect(done(quest, mara).steps.map(({ result }) => result?.summary)).toEqual([
    'Quest closed: Finished',
    'Dropped by Mara: Not needed',
    'Quest closed: Finished',
  ]);
  expect(lines(quest).at(-1)).toBe('Done: Fair · 2 open to-dos ended');
  expect([takeWakes(ben), takeWakes(mara)]).toEqual([[], []]);

  const { steps } = tasks.update(quest, { status: 'open' }, humanId);
  expect(steps).toMatchObject([{ status: 'open' }, { status: 'dropped' }, { status: 'waiting', waitingOn }]);
  expect(takeWakes(ben)).toMatchObject([
    { taskId: quest, note: expect.stringContaining(`"Stand" (${stand}), "Build"`) },
  ]);
  expect(takeWakes(mara)).toMatchObject([{ note: 'The person reopened my task "Fair" again.' }]);
});

test("a quest's owner hears of each to-do with its result, once", async () => {
  const { tasks, add, done, drop, takeWakes, ben, ida, mara } = await testWork();
  const quest = add('Fair', mara, { kind: 'quest', doneWhen: 'we stand there.' });
  const stand = add('Stand', ben, { parentId: quest, createdBy: mara, doneWhen: 'booked' });
  const flyer = add('Flyer', ida, { parentId: quest });
  tasks.update(quest, { status: 'waiting', waitingOn: { on: 'who', who: ben, why: 'the stand' } }, mara);
  takeWakes(mara);

  const evidence = [{ kind: 'link' as const, label: 'Booking', ref: 'https://fair.example/7' }];
  tasks.finish(stand, { status: 'done', summary: 'Hall 3', evidence }, ben);
  const [wake, ...more] = takeWakes(mara);
  expect([wake?.reason, wake?.taskId, more, tasks.require(quest).status]).toEqual(['child', quest, [], 'open']);
  expect(wake?.note).toContain(
    `Ben finished (claimed, not checked yet) "Stand" (${stand}), a to-do of my quest "Fair".\nI had asked: booked\nResult: Hall 3\n` +
      'Evidence:\n- Booking: https://fair.example/7\nStill open: "Flyer" (Ida).',
  );
  done(flyer, ida);
  expect(takeWakes(mara)[0]?.note).toMatch(
    /^Every to-do of "Fair" is done – it is done when we stand there\.\nIda finished/,
  );

  const posters = Array.from({ length: 9 }, (_, at) => add(`Poster ${at}`, ben, { parentId: quest }));
  for (const poster of posters) done(poster, ben);
  const notes = takeWakes(mara).map(({ note }) => note);
  expect(notes.join()).toContain('"Poster 6" (Ben), 2 more.');
  drop(add('Band', ben, { parentId: quest }), ben);
  expect(takeWakes(mara)[0]?.note).toMatch(/^Every to-do of "Fair" has ended, 1 dropped – it is done when/);
});

test('an ask that is dropped unanswered comes back to its asker and its quest; an answered one makes no noise', async () => {
  const { tasks, add, drop, lines, takeWakes, takeNotices, ben, mara } = await testWork();
  const quest = add('Fair', mara, { kind: 'quest' });
  const ask = (title: string) =>
    add(title, undefined, { createdBy: ben, parentId: quest, widget: { type: 'confirm', instructions: title } });
  const [pay, sign] = [ask('Pay'), ask('Sign')];
  const send = add('Send', ben, { dependsOn: [pay] });
  expect(takeNotices()).toMatchObject([{ title: 'Ben: Pay' }, { title: 'Ben: Sign' }]);
  takeWakes(mara);

  tasks.finish(pay, { status: 'done', summary: 'Paid', answer: { done: true } }, humanId);
  expect([takeWakes(ben), takeWakes(mara), takeNotices(), lines(quest)]).toEqual([[], [], [], []]);
  expect(tasks.require(send).status).toBe('open');

  drop(sign, systemId, 'Too old');
  const news = 'to the person "Sign" was dropped by Tamsel without their answer (Too old).';
  expect(takeWakes(ben).at(-1)?.note).toContain(`My ask ${news}`);
  expect(takeWakes(mara).at(-1)?.note).toContain(`An ask in my quest ${news}`);
});

test('a handed-over item follows its task, and running again hands it to the same owner', async () => {
  const { services, tasks, add, done, drop, ben, ida, mara } = await testWork();
  const id = add('Newsletter', mara, { plan: ['Write', 'Check', '✓ Send'], priority: 1 });
  const items = (taskId: string) => tasks.require(taskId).ledger.checklist;
  const [write, twice] = await Promise.all([
    tasks.handOverItem(id, 'p1', ida, mara),
    tasks.handOverItem(id, 'p1', ben, mara),
  ]);
  expect(twice).toMatchObject({ id: write.id, assigneeId: ben, parentId: id });
  const check = await tasks.handOverItem(id, 'p2', 'human', mara);

  done(write.id, ben);
  drop(check.id, humanId);
  expect(items(id)).toEqual([
    { id: 'p1', text: 'Write', done: true, owner: ben, taskId: write.id },
    { id: 'p2', text: 'Check', done: false },
    { id: 'p3', text: 'Send', done: true },
  ]);

  done(id, mara);
  const again = await tasks.runAgain(id, humanId, { title: 'April' });
  expect(again).toMatchObject({
    title: 'April',
    assigneeId: mara,
    priority: 1,
    steps: [{ title: 'Write', assigneeId: ben }],
  });
  expect(again.ledger).toMatchObject({ again: id, plan: ['Write', 'Check', 'Send'] });
  expect(items(again.id)?.[0]?.taskId).toBe(again.steps[0]?.id);
  expect(services.log.problems()).toEqual([]);
});
