import { expect, test } from 'vitest';
import type { TaskView } from '../common/records/task.ts';
import { trackedFields } from '../common/records/task-ledger.ts';
import { crashAndRestart, launchRuntime } from './support/runtime.ts';

const tracked = (task: TaskView) => trackedFields.map((field) => task[field]);

async function company() {
  const runtime = await launchRuntime();
  const page = await runtime.connect();
  await page.subscribe('tasks');
  await page.call('settings.update', { profile: { name: 'Dana' } });
  const hire = async (name: string) => (await page.call('agents.create', { name })).id;
  const turnsOf = async (id: string) => (await page.call('agents.runs', { id })).reverse();
  const lines = (conversationId: string) => page.call('messages.list', { conversationId });
  return {
    runtime,
    page,
    lines,
    mara: await hire('Mara'),
    ben: await hire('Ben'),
    ida: await hire('Ida'),
    task: <Verb extends string>(method: Verb, params: object) => page.call(`tasks.${method}`, params),
    statusLines: async (roomId: string) => (await lines(roomId)).flatMap(({ meta }) => meta.status?.text ?? []),
    /** Waits until the agent's latest turn is a finished one for this reason and task. */
    tookTurn: (agentId: string, trigger: string, taskId: string) =>
      expect.poll(async () => (await turnsOf(agentId)).at(-1)).toMatchObject({ trigger, taskId, status: 'done' }),
    turnsOf,
  };
}

test('a quest runs through a dependency, a hand-over and a question to the person to its end', async () => {
  const { runtime, page, task, lines, statusLines, tookTurn, mara, ben, ida } = await company();
  const quest = await task('create', { title: 'Spring fair', kind: 'quest', to: mara, doneWhen: 'flyers are printed' });
  await tookTurn(mara, 'task', quest.id);
  const design = await task('create', { title: 'Design', parentId: quest.id, to: ben });
  const print = await task('create', { title: 'Print', parentId: quest.id, to: ben, dependsOn: [design.id] });
  expect(print).toMatchObject({ status: 'waiting', waitingOn: { why: 'After: Design' } });
  await tookTurn(ben, 'task', design.id);

  await task('give', { id: design.id, to: ida, note: 'You have the logo' });
  await tookTurn(ida, 'task', design.id);

  const choice = {
    type: 'choice',
    question: 'Which colour should the flyer have?',
    options: ['Blue', 'Red'],
    important: true,
    why: 'The printer needs the colour before the first proof.',
  };
  // The fake engine echoes the block, and so Ida asks about her own to-do.
  const ask = `<chat to="${design.id}" quiet>\n\`\`\`ui\n${JSON.stringify(choice)}\n\`\`\`\n</chat>`;
  const withIda = await page.call('chats.create', { title: 'Flyer', agentIds: [ida] });
  await page.call('messages.send', { conversationId: withIda.id, body: ask });
  const todos = () => page.call('todos.list');
  await expect.poll(todos).toMatchObject([{ title: choice.question, createdBy: ida, parentId: quest.id }]);
  await expect.poll(() => page.call('agents.activity')).toEqual([]);
  await task('finish', { id: (await todos())[0]!.id, answer: { choice: 'Blue' } });
  await tookTurn(ida, 'message', design.id);
  expect((await lines(quest.id)).filter(({ kind }) => kind === 'answer')).toMatchObject([
    { body: expect.stringContaining('Blue') },
  ]);

  await task('finish', { id: design.id, note: 'Blue it is' });
  await tookTurn(ben, 'child', print.id);
  await tookTurn(mara, 'child', quest.id);
  await task('finish', { id: print.id });
  const done = await task('finish', { id: quest.id, note: '500 printed' });

  expect(done).toMatchObject({
    status: 'done',
    progress: { done: 3, total: 3 },
    result: { verification: 'reported_by_human' },
  });
  expect(done.steps[0]?.ledger.changes).toMatchObject([
    { kind: 'give', by: 'human', before: { assigneeId: ben }, after: { assigneeId: ida } },
    { kind: 'finish', before: { status: 'open', result: null }, after: { status: 'done' } },
  ]);
  expect(await statusLines(quest.id)).toEqual([
    'Part: Design · Ben',
    'Part: Print · Ben',
    'Design · Dana → Ida',
    'Done: Design',
    'Ready: Print',
    'Done: Print',
    'Done: Spring fair',
  ]);
  expect(page.heard<TaskView>('task.upserted').findLast(({ id }) => id === quest.id)).toMatchObject({ status: 'done' });
  expect(runtime.problems()).toEqual([]);
});

test('undo brings back what was, also after a crash, and an undone give puts the old owner to work again', async () => {
  const { runtime, task, tookTurn, turnsOf, ben, ida } = await company();
  const made = await task('create', { title: 'Offer', to: ben, minutes: 20 });
  const { id } = made;
  await tookTurn(ben, 'task', id);
  const edited = await task('update', { id, patch: { title: 'Big offer', minutes: null, priority: 2 } });
  const given = await task('give', { id, to: ida });
  await tookTurn(ida, 'task', id);
  await task('finish', { id, status: 'dropped' });

  expect(tracked(await task('undo', { id }))).toEqual(tracked(given));
  expect(tracked(await task('undo', { id }))).toEqual(tracked(edited));
  await expect.poll(() => turnsOf(ben)).toMatchObject([{ taskId: id }, { taskId: id, status: 'done' }]);
  expect(runtime.problems()).toEqual([]);

  const restarted = await crashAndRestart(runtime);
  expect(tracked(await restarted.call('tasks.undo', { id }))).toEqual(tracked(made));
});

test('of two changes of one task at once, one gets the conflict and leaves nothing', async () => {
  const { runtime, page, task, statusLines } = await company();
  const { id, rev } = await task('create', { title: 'Draft' });
  const patches = [
    { title: 'Mine', notes: 'From the desk' },
    { title: 'Theirs', plan: ['From the phone'] },
  ];
  const clients = [page, await runtime.connect()];
  const outcomes = await Promise.allSettled(
    clients.map((client, n) => client.call('tasks.update', { id, rev, patch: patches[n] })),
  );

  expect(outcomes.filter(({ status }) => status === 'rejected')).toMatchObject([
    { reason: { code: 'conflict', details: { taskId: id, rev: rev + 1 } } },
  ]);
  const { title, notes, ledger } = await task('get', { id });
  const winner = patches[outcomes.findIndex(({ status }) => status === 'fulfilled')];
  expect({ title, notes: notes || undefined, plan: ledger.plan }).toEqual(winner);
  expect([ledger.changes?.length, (await statusLines(id)).length]).toEqual([1, 1]);
});

test('work for nobody in particular reaches the personal manager when no model can place it', async () => {
  const { runtime, page, task, statusLines, tookTurn } = await company();
  const manager = (await page.call('agents.list')).find(({ template }) => template === 'manager')!;
  const { id } = await task('create', { title: 'Find a printer', to: 'team' });
  await tookTurn(manager.id, 'task', id);
  expect(await statusLines(id)).toEqual([expect.stringContaining(`Dana → ${manager.name} · Not placed`)]);
  expect(runtime.problems()).toMatchObject([
    { msg: 'helper calls left the helper default' },
    { msg: 'router pick got no answer' },
  ]);
});
