import { expect, test } from 'vitest';
import { errorText } from '../../../common/errors.ts';
import { lastMoved } from '../../../common/tasks/task-state.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testWork } from '../../../tests/support/test-work.ts';

async function taskMethods() {
  const work = await testWork();
  return {
    ...work,
    call: <Name extends string>(method: Name, params?: unknown) => callMethod(work.services, method, params),
  };
}

test('wrong parameters are refused in the words of the method', async () => {
  const { call, add, ben } = await taskMethods();
  const id = add('Sign', undefined, { createdBy: ben });
  const refusals: [string, object, string][] = [
    ['tasks.list', { status: ['closed'] }, '"status": expected statuses from open, waiting, done, dropped.'],
    ['tasks.list', { readableByColleague: 'x' }, '"params.readableByColleague": expected one of conversationId, kind,'],
    ['tasks.get', { id: 'gone' }, 'Task not found.'],
    ['tasks.create', { title: 'x', checklist: [] }, '"params.checklist": expected one of'],
    ['tasks.create', { title: 'x', priority: 3 }, '"priority": expected a number ≤ 2.'],
    ['tasks.create', { title: 'x', at: 1_800_000_000 }, '"at": expected a time in epoch milliseconds'],
    ['tasks.create', { title: 'x', widget: { type: 'choice' } }, '"widget": expected a valid block ('],
    ['tasks.update', { id, patch: 'x' }, '"params": expected an object.'],
    ['tasks.update', { id, patch: { fact: 'x' } }, '"patch.fact": expected one of title, notes, at'],
    ['tasks.update', { id, patch: { title: null } }, '"title": expected a string.'],
    ['tasks.update', { id, patch: { status: 'done' } }, '"status": expected one of open.'],
    ['tasks.finish', { id, answer: 'x'.repeat(262_144) }, 'JSON data of at most 256 KB'],
    ['tasks.finish', { id, answer: JSON.parse(`${'['.repeat(3000)}${']'.repeat(3000)}`) }, 'levels deep'],
    ['tasks.update', { id, patch: { at: Date.UTC(10_000, 0) } }, '"at": expected a number ≤'],
    ['tasks.answerCard', { ids: [] }, 'A card holds 1 to 1000 tasks.'],
    [
      'tasks.answerCard',
      { ids: Array.from({ length: 1000 }, (_, n) => `9.9.${n + 1}`) },
      'Nothing waits on this answer',
    ],
    ['todos.snooze', { id }, 'either minutes or until'],
    ['todos.snooze', { id, minutes: 5, until: 1 }, 'either minutes or until'],
    ['todos.decline', { id, reason: 'x'.repeat(501) }, 'at most 500 characters'],
    ['todos.remove', { id }, `Use "Can't do this…" for the others.`],
  ];
  for (const [method, params, text] of refusals) await expect(call(method, params), method).rejects.toThrow(text);
});

test('null in a patch clears, resets or is ignored, key by key', async () => {
  const { call, add } = await taskMethods();
  const [parentId, first] = [add('Quest', undefined, { kind: 'quest' }), add('First')];
  const cleared = { at: 5, minutes: 10, doneWhen: 'sent', parentId, private: true, dependsOn: [first] };
  const fields = { ...cleared, notes: 'n', priority: 2, plan: ['a'], kind: 'todo' };
  const made = await call('tasks.create', { title: 'Full', to: 'Myself', ...fields });
  expect(made).toMatchObject({ ...cleared, assigneeKind: 'human', status: 'waiting' });

  const patch = Object.fromEntries([...Object.keys(fields), 'sort', 'status'].map((key) => [key, null]));
  const task = await call('tasks.update', { id: made.id, rev: 0, patch });
  expect(task).toMatchObject({
    notes: '',
    priority: 0,
    kind: 'todo',
    sort: made.sort,
    status: 'open',
    ledger: { plan: [] },
  });
  expect(Object.keys(cleared).filter((key) => key in task)).toEqual([]);
});

test('finishing answers a to-do with a widget, unless it is dropped; a typed secret is never stored', async () => {
  const { services, call, add, ben } = await taskMethods();
  const ask = (widget: Record<string, unknown> = { type: 'confirm', instructions: 'Sign' }) =>
    add('Sign', undefined, { createdBy: ben, widget });
  expect((await call('tasks.finish', { id: add('Plain'), note: '  ' })).result?.summary).toBe('Done');
  expect((await call('tasks.finish', { id: ask(), note: 'Signed' })).result?.answer).toEqual({
    done: true,
    note: 'Signed',
  });
  const colours = ask({ type: 'choice', question: 'Which?', options: ['Blue', 'Red'] });
  const picked = await call('tasks.finish', { id: colours, answer: { choices: ['Blue'] }, note: 'A dark one' });
  expect(picked.result?.summary).toBe('Blue · A dark one');
  expect((await call('tasks.finish', { id: ask(), status: 'dropped' })).result).toMatchObject({ summary: 'Dropped' });
  expect((await call('todos.decline', { id: ask(), reason: ' ' })).result?.answer).toEqual({ declined: true });

  const id = ask({ type: 'form', fields: [{ name: 'key', label: 'Key', kind: 'secret' }] });
  for (const status of ['done', 'dropped']) {
    await call('tasks.finish', { id, status, answer: { values: { key: 'hunter2' } } }).catch(() => {});
    expect(JSON.stringify(services.tasks.get(id))).not.toContain('hunter2');
  }
});

test('what was pressed hours ago ends and ticks only what still is as the person saw it', async () => {
  const { services, call, add, ben } = await taskMethods();
  const late = async (id: string, change: () => unknown, status?: 'dropped') => {
    const movedAt = lastMoved(services.tasks.require(id));
    services.clock.advance(hourMs);
    await change();
    const refusal = await call('tasks.finish', { id, status, movedAt }).then(() => '', errorText);
    return [services.tasks.require(id).status, refusal];
  };
  const bread = add('Bread');
  expect(await late(bread, () => call('tasks.update', { id: bread, patch: { at: 9 } }))).toEqual(['done', '']);
  expect(await late(bread, () => {})).toEqual(['done', '']);
  expect(await late(bread, () => {}, 'dropped')).toEqual(['done', '“Bread” is done already.']);
  const reopen = () => call('tasks.update', { id: bread, patch: { status: 'open' } });
  expect(await late(bread, reopen)).toEqual(['open', '“Bread” was changed meanwhile and is still open.']);
  // What somebody else has by now is not the person's to decline.
  const id = add('Paint');
  const movedAt = lastMoved(services.tasks.require(id));
  services.clock.advance(hourMs);
  await call('tasks.give', { id, to: ben });
  await expect(call('todos.decline', { id, movedAt })).rejects.toThrow('“Paint” was changed meanwhile');

  const pack = add('Pack');
  await call('tasks.update', { id: pack, patch: { plan: ['Tent', 'Soap'] } });
  await call('tasks.update', { id: pack, patch: { plan: ['Map', '✓ Soap', 'Tent'] } });
  const tick = (text: string, done: boolean) =>
    call('tasks.update', { id: pack, patch: { tick: { id: text === 'Tent' ? 'p1' : 'p2', text, done } } });
  for (const _ of 'twice') await tick('Tent', true);
  expect((await tick('Soap', false)).ledger.plan).toEqual(['Map', 'Soap', '✓ Tent']);
  await expect(tick('Shoes', true)).rejects.toThrow('"Shoes" is no longer in the checklist');
});

test("the person's to-dos are listed, put off, made to repeat, handed over, run again and removed", async () => {
  const { services, call, ben } = await taskMethods();
  const titles = async (method: 'todos.list' | 'tasks.list', params?: object) =>
    (await call(method, params)).map(({ title }) => title);
  const { id } = await call('tasks.create', { title: 'Move house', plan: ['Pack'] });
  const { id: tea } = await call('tasks.create', { title: 'Tea' });

  expect((await call('todos.snooze', { id: tea, minutes: 60 })).at).toBe(services.clock.now() + hourMs);
  expect(await titles('todos.list')).toEqual(['Tea', 'Move house']);
  await call('todos.changeWidget', { id: tea, type: 'timer', repeat: 'daily' });
  expect((await call('todos.stopRepeating', { id: tea })).status).toBe('done');

  expect(await call('tasks.handOverItem', { id, itemId: 'p1', to: ben })).toMatchObject({
    id,
    steps: [{ assigneeId: ben }],
  });
  expect(await titles('tasks.list', { givenBy: 'human', includeSteps: true, search: 'pack', kind: null })).toEqual([
    'Pack',
  ]);
  const again = await call('tasks.runAgain', { id: tea });
  expect([await call('todos.remove', { id: again.id }), await call('tasks.delete', { id })]).toEqual([
    { ok: true },
    { ok: true },
  ]);
  expect(await titles('tasks.list')).toEqual(['Tea']);
});

test('a quest tells how long agents have worked on it and its to-dos since a time', async () => {
  const { services, call, add, ben, ida } = await taskMethods();
  const quest = add('Fair', ben, { kind: 'quest' });
  const step = add('Print', ida, { parentId: quest });
  const work = (agentId: string, taskId: string, hours: number, splitId?: string) => {
    const { id } = services.runs.start({ agentId, trigger: 'task', taskId, splitId });
    services.clock.advance(hours * hourMs);
    return () => services.runs.end(id, { status: 'done' });
  };
  work(ben, quest, 1)();
  const since = services.clock.now();
  work(ben, quest, 2)();
  work(ida, add('Other', ida), 4)();
  work(ida, step, 8);
  work(ida, step, 0, 'split_1')();
  expect(await call('tasks.get', { id: quest, workedSince: since })).toMatchObject({ workedMs: 10 * hourMs });
  expect(await call('tasks.get', { id: quest })).not.toHaveProperty('workedMs');
});

test('a stored secret in the words of a task becomes its handle', async () => {
  const { services, call } = await taskMethods();
  const value = 'open-sesame-77';
  await services.secrets.save({ id: 'sec_door', label: 'Door', kind: 'password', value });
  const { id } = await call('tasks.create', { title: `Use ${value}`, plan: [`Type ${value}`] });
  await call('tasks.update', { id, patch: { notes: `It is ${value}` } });
  await call('tasks.addLine', { text: `Change ${value}`, clientId: 'a' });
  const listed = JSON.stringify(await call('tasks.list'));
  expect([listed.includes(value), listed.includes('It is secret://sec_door')]).toEqual([false, true]);
});

test('an agent lists what somebody does by their name, and hears that there is nobody of that name', async () => {
  const { services, add, ben, ida, ann } = await taskMethods();
  const listBy = (filter: object) => callMethod(services, 'tasks.list', filter, callers.agent(ida));
  const list = (assigneeId: string) => listBy({ assigneeId });
  const id = add('Sign', ben);
  expect((await list('Ben')).map((task) => task.id)).toEqual([id]);
  const hers = add('Pay', ann, { assigneeKind: 'human' });
  expect((await list('Ann')).map((task) => task.id)).toEqual([hers]);
  const given = add('Print', ida, { createdBy: ben });
  expect((await listBy({ givenBy: 'Ben' })).map((task) => task.id)).toEqual([given]);
  await expect(list('Benno')).rejects.toThrow('Nobody is called "Benno".');
  const day = { from: services.clock.now(), to: services.clock.now() + hourMs, agentId: 'Ann' };
  await expect(callMethod(services, 'calendar.list', day, callers.agent(ida))).rejects.toThrow('Ann is no agent.');
});
