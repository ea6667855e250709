import { expect, test, vi } from 'vitest';
import { humanId, systemId } from '../../../../common/ids.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { refusalOf, testWork } from '../../../../tests/support/test-work.ts';
import { ensureTaskRoom } from '../../../org/task-rooms/task-room.ts';

test('new work takes its space and origin from where it was asked for, and only an anchor ties it to the chat', async () => {
  const { services, tasks, add, chat, say, ben, takeWakes } = await testWork();
  const spaceId = services.agents.spaces.save({ name: 'Shop', kind: 'custom' }).id;
  const conversationId = chat([ben], { spaceId });
  const origin = { source: `chat:${conversationId}`, label: 'Chat "Launch · Ben"' };

  const loose = tasks.require(add(' Order boxes ', ben, { conversationId, plan: [' Count ', ''] }));
  expect(loose).toMatchObject({ title: 'Order boxes', spaceId, origin, rev: 0, ledger: { plan: ['Count'] } });
  expect(loose.conversationId).toBeUndefined();
  expect(takeWakes(ben)).toMatchObject([{ reason: 'task', note: 'The person gave me "Order boxes".' }]);

  const anchor = say(conversationId, 'Sign this', { deliver: false });
  const anchored = tasks.create({ title: 'Sign', createdBy: ben }, { anchor });
  expect(anchored).toMatchObject({ conversationId, messageId: anchor.id, conversationTitle: 'Launch · Ben' });

  const step = add('Tape', ben, { parentId: loose.id });
  expect(tasks.require(add('Labels', ben, { parentId: step }))).toMatchObject({ parentId: loose.id, spaceId, origin });
  expect(tasks.get(loose.id)).toMatchObject({ kind: 'quest', progress: { done: 0, total: 2 } });
});

test('a client id gives its creator the first task again, and nobody else', async () => {
  const { add, heard, ben } = await testWork();
  const id = add('Diary', undefined, { clientId: 'c1', private: true });
  const events = heard('task.upserted');
  expect(add('Diary again', undefined, { clientId: 'c1' })).toBe(id);
  expect(await refusalOf(() => add('Mine', ben, { clientId: 'c1', createdBy: ben }))).toMatchObject({
    code: 'conflict',
  });
  expect(events).toEqual([]);
});

test('a refused change says why, and leaves no trace', async () => {
  const { services, tasks, add, done, heard, ben } = await testWork();
  const quest = add('Quest', ben, { kind: 'quest' });
  const step = add('Diary', undefined, { parentId: quest, private: true });
  const todo = add('Loose', ben);
  const after = add('After', ben, { dependsOn: [todo] });
  const closed = add('Closed', ben, { kind: 'quest' });
  const inClosed = add('Inside', ben, { parentId: closed });
  done(closed, ben);
  const update = (id: string, patch: Parameters<typeof tasks.update>[1], by = humanId) => tasks.update(id, patch, by);
  const stored = services.db.all('SELECT * FROM tasks');
  const events = heard('task.upserted');

  const refusals: [() => unknown, string][] = [
    [() => add(' '), 'A task needs a title.'],
    [() => add('x', ben, { conversationId: 'gone' }), 'Chat not found.'],
    [() => add('x', 'gone'), 'Agent not found.'],
    [() => add('x', ben, { parentId: 'gone' }), 'Quest not found.'],
    [() => add('x', ben, { parentId: quest, kind: 'quest' }), 'never sits in another quest.'],
    [() => add('x', ben, { parentId: inClosed }), 'That quest is closed'],
    [() => add('x', ben, { parentId: todo, dependsOn: [after] }), 'cannot come after itself'],
    [() => add('x', ben, { dependsOn: ['gone'] }), 'Task gone not found.'],
    [() => add('x', ben, { dependsOn: Array.from({ length: 21 }, (_, n) => `t${n}`) }), 'at most 20 tasks'],
    [() => add('x', undefined, { createdBy: ben, widget: { type: 'callout', text: 'Hi' } }), 'needs an ask widget'],
    [() => update(todo, { title: 'New', dependsOn: [after] }), 'cannot come after itself'],
    [() => update(todo, { parentId: todo }), 'cannot go into itself'],
    [() => update(todo, { parentId: after }), 'That is a to-do, not a quest.'],
    [() => update(todo, { parentId: closed }), 'That quest is closed'],
    [() => update(todo, { parentId: quest, kind: 'quest' }), 'never sits in another quest.'],
    [() => update(step, { kind: 'quest' }), 'move it out first'],
    [() => update(quest, { kind: 'todo' }), 'This quest holds to-dos'],
    [() => update(todo, { status: 'waiting' }), 'A wait says what it waits on'],
    [() => update(closed, { status: 'open' }, ben), 'This task is finished'],
    [() => update(inClosed, { status: 'open' }), 'Its quest "Closed" is closed'],
    [() => tasks.undo(inClosed, humanId), 'Its quest "Closed" is closed'],
    [() => tasks.undo(todo, humanId), 'There is nothing to undo here'],
    [() => done(todo, ben, ' '), 'needs a summary'],
    [() => done(step, ben), `This is the person's own ("Only me")`],
    [() => done(quest, ben), `This quest still holds "Diary", which is the person's own`],
    [() => tasks.give(step, 'team', ben), `This is the person's own`],
    [() => tasks.give(closed, ben, humanId), 'already finished'],
    [() => tasks.runAgain(todo, humanId), 'Only a finished task runs again'],
    [() => tasks.handOverItem(todo, 'p1', ben, humanId), 'Checklist item p1 not found.'],
  ];
  for (const [call, text] of refusals)
    expect(await refusalOf(call)).toMatchObject({ message: expect.stringContaining(text) });
  expect(services.db.all('SELECT * FROM tasks')).toEqual(stored);
  expect(events).toEqual([]);
});

test('of two writers the later one gets the conflict, also when it slips in during the write', async () => {
  const { tasks, add } = await testWork();
  const id = add('Draft');
  tasks.update(id, { title: 'First' }, humanId, 0);
  const stale = await refusalOf(() => tasks.update(id, { notes: 'Second' }, humanId, 0));
  expect(stale).toMatchObject({ code: 'conflict', details: { taskId: id, rev: 1 } });

  const overtaken = () =>
    tasks.mutate(id, (draft) => {
      draft.notes = 'Lost';
      tasks.update(id, { priority: 2 }, humanId);
    });
  expect(overtaken).toThrow('The task changed meanwhile.');
  expect(tasks.require(id)).toMatchObject({ title: 'First', notes: '', priority: 2, rev: 2 });
});

test('nothing is heard of work whose transaction is undone, and a failing after-step undoes nothing', async () => {
  const { services, tasks, add, done, heard, ben, mara, takeNotices, takeWakes } = await testWork();
  const events = heard('task.upserted');
  const undone = () =>
    services.db.tx(() => {
      add('Sign', undefined, { createdBy: ben });
      throw new Error('later');
    });
  expect(undone).toThrow('later');
  expect([tasks.list(), events, takeNotices()]).toEqual([[], [], []]);

  const id = add('Report', ben, { createdBy: mara });
  vi.spyOn(services.chats, 'status').mockImplementation(() => {
    throw new Error('disk');
  });
  expect(done(id, ben).status).toBe('done');
  expect(takeWakes(mara)).toMatchObject([{ reason: 'child' }]);
  expect(services.log.problems()).toEqual(['task thread event failed']);
});

test('a change is told in the room, and names whoever is not the author of the line', async () => {
  const { services, tasks, add, lines, ben, theo } = await testWork();
  services.settings.update({ profile: { name: 'Dana', timezone: 'UTC' } });
  const id = add('Draft', ben);
  tasks.update(id, { title: 'Offer', doneWhen: ' sent ' }, ben);
  tasks.update(id, { at: Date.UTC(2026, 2, 3, 14), minutes: 30, notes: 'Two pages' }, humanId);
  tasks.update(id, { at: Date.UTC(2026, 2, 4), minutes: null, doneWhen: null }, theo);
  tasks.update(id, { at: null }, systemId);
  expect(lines(id)).toEqual([
    'Title: "Offer" · Done when: sent',
    'Time: Tue 3 Mar 14:00, 30 min · Notes updated (by Dana)',
    'Day: Wed 4 Mar · Done-when cleared (by Theo)',
  ]);
});

test('a plain to-do asks for what its title says, also once that was changed or undone', async () => {
  const { services } = await testWork();
  const widget = { type: 'confirm', instructions: 'Wash the cups' };
  const { id } = services.tasks.create({ title: 'Wash the cups', widget, createdBy: humanId });
  const asked = () => services.tasks.require(id).widget?.instructions;
  services.tasks.update(id, { title: 'Wash the plates' }, humanId);
  expect(asked()).toBe('Wash the plates');
  services.tasks.undo(id, humanId);
  expect(asked()).toBe('Wash the cups');
});

test("a time put into the past does not ring, and a timer's time becomes the to-do's", async () => {
  const { services, tasks, add } = await testWork();
  const now = services.clock.now();
  const id = add('Call');
  expect(tasks.update(id, { at: now - hourMs }, humanId).ledger.ringedAt).toBe(now);
  expect(tasks.update(id, { widget: { type: 'timer', duration: '1h' } }, humanId).at).toBe(now + hourMs);
});

test('a wait wakes whoever is waited on, replaces the last wait line, and its end wakes the owner', async () => {
  const { services, tasks, add, lines, takeWakes, ben, ida, mara } = await testWork();
  const id = add('Offer', ben);
  const waitOn = (who: string, why: string, by = ben) =>
    tasks.update(id, { status: 'waiting', waitingOn: { on: 'who', who, why } }, by);
  takeWakes(ben);

  const { since } = waitOn(ida, 'prices').waitingOn!;
  services.clock.advance(hourMs);
  expect(waitOn(ida, 'net prices').waitingOn?.since).toBe(since);
  expect(takeWakes(ida)).toHaveLength(1);
  waitOn(mara, 'net prices');
  expect(takeWakes(mara)).toMatchObject([
    { reason: 'message', note: `Ben waits on me for "Offer" (${id}): net prices` },
  ]);
  expect(lines(id)).toEqual(['Waiting: Offer · net prices']);

  tasks.update(id, { status: 'open' }, mara);
  expect(takeWakes(ben)[0]?.note).toMatch(/^Mara ended my wait on them in "Offer"/);
  expect(waitOn(ben, 'my own notes').status).toBe('waiting');
  expect(tasks.update(id, { priority: 1 }, mara).status).toBe('waiting');
  expect(waitOn(ben, 'your move', mara).status).toBe('open');
});

test('a pause holds until the one who paused writes in the room or opens the task', async () => {
  const { services, tasks, add, lines, say, takeWakes, ben, ann } = await testWork();
  const id = add('Offer', ben, { createdBy: systemId });
  tasks.pause(id, systemId);
  expect(tasks.pause(id, ben).waitingOn).toMatchObject({ on: 'paused', who: humanId });
  expect(takeWakes(ben)).toEqual([]);

  services.chats.setMembers(id, { add: [ann] }, humanId, { quiet: true });
  say(id, 'Go on', { authorId: ann, deliver: false });
  expect(tasks.require(id).status).toBe('waiting');
  say(id, 'Yes', { deliver: false });
  expect(lines(id)).toEqual(['Paused:Offer', 'Go on', 'Yes', 'Resumed:Offer']);
  expect(takeWakes(ben)).toMatchObject([{ note: 'The person resumed my task "Offer".' }]);

  tasks.pause(id, humanId);
  expect(() => tasks.update(id, { status: 'open' }, humanId, 0)).toThrow('changed meanwhile');
  expect(tasks.update(id, { status: 'open', title: 'Other' }, humanId)).toMatchObject({
    status: 'open',
    title: 'Offer',
  });
});

test('what waited in the room of a task when it was paused is taken up however the pause ends', async () => {
  const { services, tasks, add, done, say, takeWakes, ben } = await testWork();
  const ends = [(id: string) => tasks.resume(id, humanId), (id: string) => done(id, ben)];
  for (const end of ends) {
    const id = add('Offer', ben);
    say(ensureTaskRoom(services, id).id, 'Add the boxes');
    tasks.pause(id, humanId);
    expect(takeWakes(ben)).toEqual([]);
    end(id);
    expect(takeWakes(ben)).toContainEqual(expect.objectContaining({ reason: 'message', conversationId: id }));
  }
});

test('removing a quest takes its to-dos, wakes, reminders and room along, and frees what came after them', async () => {
  const { services, tasks, add, heard, takeWakes, ben, ida } = await testWork();
  const quest = add('Fair', ben, { kind: 'quest' });
  const step = add('Stand', ben, { parentId: quest });
  const later = add('Report', ida, { dependsOn: [step] });
  services.scheduler.create({ ownerId: ben, kind: 'reminder', title: 'Look', spec: { everyMs: hourMs }, taskId: step });
  const removed = heard('task.removed');

  tasks.remove(quest, humanId);
  expect(removed).toEqual([{ id: quest }, { id: step }]);
  expect([tasks.get(step), services.chats.get(quest), services.scheduler.list(), takeWakes(ben)]).toEqual([
    undefined,
    undefined,
    [],
    [],
  ]);
  expect(takeWakes(ida)).toMatchObject([{ taskId: later, note: expect.stringContaining('waited on, is removed.') }]);
  expect(services.log.problems()).toEqual([]);
});
