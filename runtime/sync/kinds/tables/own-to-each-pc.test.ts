import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { accountReady } from '../../../../common/models/accounts/blocked.ts';
import { dayMs, hourMs } from '../../../../common/time/durations.ts';
import { callMethod } from '../../../../tests/support/call-method.ts';
import { setNextRoute, wishesFor } from '../../../models/next-model.ts';
import { readSeqOf } from '../../../org/agent-texts/unread.ts';
import { ingestBlockTodos } from '../../../org/chat-blocks/block-todos.ts';
import { MessageFlow } from '../../../org/delivery/message-flow.ts';
import { unansweredKey } from '../../../org/delivery/wake-keys.ts';
import { connectExternalAgent } from '../../../org/external/connect-external-agent.ts';
import { externalAgentAuth } from '../../../org/external/external-agent-auth.ts';
import { ensureTaskRoom } from '../../../org/task-rooms/task-room.ts';
import type { Services } from '../../../services.ts';
import { quickTask } from '../../../tasks/quick-add/quick-task.ts';
import { fireSchedule } from '../../../tasks/schedules/fire-schedule.ts';
import { giveTask } from '../../../tasks/work/giving/give-task.ts';
import { wakeFromWire, wakeToWire } from '../../moves/wake-wire.ts';
import { twoOpenPcs } from './two-open-pcs.test-support.ts';

test('an agent and its reminders work on one PC, which all others know', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const every = { everyMs: hourMs, tz: 'UTC' };
  const { id } = home.scheduler.create({ ownerId: mara, kind: 'reminder', title: 'Look', spec: every });
  await meet();
  const plannedOn = () =>
    [home, laptop].map(({ db }) => db.get('SELECT next_at AS at FROM schedules WHERE id = ?', [id])?.at);
  const nextHour = home.clock.now() + hourMs;
  expect([home.agents.get(mara)?.deviceId, laptop.agents.get(mara)?.deviceId]).toEqual([
    undefined,
    home.pcs.self()?.id,
  ]);
  expect(plannedOn()).toEqual([nextHour, null]);

  laptop.agents.update(mara, { deviceId: laptop.pcs.self()?.id });
  await meet();
  expect([home.agents.get(mara)?.deviceId, plannedOn()]).toEqual([laptop.pcs.self()?.id, [null, nextHour]]);
});

test('lines are numbered and read on each PC as they come to it, and a read mark follows its line', async () => {
  const { home, laptop, carry, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  await meet();
  const say = (pc: typeof home, authorId: string, body: string) => pc.chats.send({ conversationId, authorId, body });
  const shown = (pc: typeof home) => pc.chats.messages(conversationId).map(({ seq, body }) => `${seq} ${body}`);
  const unread = (pc: typeof home) => pc.chats.summary(conversationId).unread;

  say(laptop, humanId, 'From the train');
  const answer = say(home, mara, 'From home');
  await carry(home, laptop);
  expect([shown(laptop), unread(laptop)]).toEqual([['1 From the train', '2 From home'], 1]);
  home.chats.markRead(conversationId, humanId, answer.seq);
  await meet();
  expect([shown(home), unread(home), unread(laptop)]).toEqual([['1 From home', '2 From the train'], 0, 0]);

  home.clock.advance(hourMs);
  const late = say(home, mara, 'Later');
  home.chats.markRead(conversationId, humanId, late.seq);
  await carry(home, laptop, { only: 'reads' });
  expect(unread(laptop)).toBe(0);
  await meet();
  expect([shown(laptop).at(-1), unread(laptop)]).toEqual(['3 Later', 0]);
});

test('an agent that is added to a chat on another PC reads what was said before', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const [mara, ben] = ['Mara', 'Ben'].map((name) => home.agents.create({ name, createdBy: humanId }).id);
  const chatId = home.chats.create({ title: 'Launch', agentIds: [mara!], createdBy: humanId }).id;
  home.chats.send({ conversationId: chatId, authorId: humanId, body: 'It is on Friday.' });
  await meet();
  laptop.chats.setMembers(chatId, { add: [ben!] }, humanId);
  await meet();
  expect(readSeqOf(home, ben!, chatId)).toBe(0);
});

test('a sign-in has a folder of its own on each PC, and goes with the account that is removed elsewhere', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const save = (fields: object) => home.accounts.save(home.accounts.blank('claude', { auth: 'cli', ...fields }));
  const [plan, mine] = [
    save({ email: 'dana@example.com', home: '/home/dana/x' }),
    save({ email: 'd@example.com', thisPcOnly: true }),
  ];
  const key = home.accounts.save(home.accounts.blank('openai', { auth: 'api_key', detected: true }));
  await meet();
  const folder = join(laptop.paths.accounts, 'claude', plan.id);
  expect(laptop.accounts.get(plan.id)).toMatchObject({ email: 'dana@example.com', home: folder });
  expect([mine, key].map(({ id }) => laptop.accounts.get(id))).toEqual([undefined, undefined]);

  // The person signs in there, and adds the same login once more at home.
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, '.credentials.json'), '{}');
  home.accounts.save({ ...plan, label: 'Plan' });
  home.accounts.save({ ...mine, thisPcOnly: undefined });
  await meet();
  expect(laptop.accounts.get(plan.id)).toMatchObject({ label: 'Plan', home: folder });
  expect(laptop.accounts.get(mine.id)?.email).toBe('d@example.com');
  home.accounts.save({ ...mine, thisPcOnly: true });
  await home.accounts.remove(plan.id);
  await meet();
  await expect.poll(() => laptop.accounts.list()).toEqual([]);
  expect([existsSync(join(folder, '.credentials.json')), home.accounts.get(mine.id)?.id]).toEqual([false, mine.id]);
});

test('an account that is switched off on one PC and on again on another works on both', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const { id } = home.accounts.save(home.accounts.blank('decision-api', { auth: 'api_key', state: 'ok' }));
  await meet();
  const ready = () => [home, laptop].map(({ accounts }) => accountReady(accounts.require(id)));
  home.accounts.update(id, { enabled: false });
  await meet();
  expect(ready()).toEqual([false, false]);
  laptop.accounts.update(id, { enabled: true });
  await meet();
  expect(ready()).toEqual([true, true]);
});

test('an outside agent hears on its PC of lines that name it, wherever they were written', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  const { memberId } = connectExternalAgent(home, { conversationId, name: 'Bot' });
  await meet();
  const heard: string[] = [];
  home.bus.on('external.mention', (mention) => heard.push(`${mention.memberId} ${mention.messageId}`));
  const asked = laptop.chats.send({ conversationId, authorId: humanId, body: '@Bot, look' });
  const begun = laptop.chats.postAgentMessage(conversationId, mara, undefined, { body: '@Bot', state: 'streaming' });
  await meet();
  expect(heard).toEqual([`${memberId} ${asked.id}`]);
  laptop.db.run("UPDATE messages SET state = 'final' WHERE id = ?", [begun.id]);
  await meet();
  expect(heard.slice(1)).toEqual([`${memberId} ${begun.id}`]);
});

test('an outside agent that is taken out of its chat on another PC hears nothing more', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const { id: conversationId } = home.chats.create({ title: 'Launch', agentIds: [], createdBy: humanId });
  const { memberId, token } = connectExternalAgent(home, { conversationId, name: 'Bot' });
  const { authenticate, watch } = externalAgentAuth(home);
  const heard: unknown[] = [];
  onTestFinished(watch((removed) => heard.push(removed)));
  await meet();
  expect([authenticate(token, true, true)?.memberId, heard]).toEqual([memberId, []]);
  laptop.chats.setMembers(conversationId, { remove: [memberId] }, humanId);
  await meet();
  expect([authenticate(token, true, true), heard]).toEqual([undefined, [{ conversationId, memberId }]]);
});

test('agents on two PCs cannot answer each other for ever, and the person lifts the pause from either', async () => {
  const { home, laptop, carry, meet } = await twoOpenPcs();
  const [mara, ben] = ['Mara', 'Ben'].map((name) => home.agents.create({ name, createdBy: humanId }).id);
  const agentIds = [mara, ben] as string[];
  const conversationId = home.chats.create({ agentIds, humans: false, createdBy: humanId }).id;
  await meet();
  home.agents.update(ben!, { deviceId: laptop.pcs.self()?.id });
  await meet();
  const exchange = async (first = 0, restart?: number) => {
    for (let turn = first; turn < first + 10; turn++) {
      if (turn === restart) {
        home.delivery.dispose();
        home.delivery = new MessageFlow(home);
      }
      const [from, to, authorId = ''] = turn % 2 === 0 ? [home, laptop, mara] : [laptop, home, ben];
      from.chats.send({ conversationId, authorId, body: 'And you?' });
      await carry(from, to);
      await new Promise(setImmediate);
    }
    await meet();
    return home.chats.messages(conversationId).filter(({ meta }) => meta.status?.details?.guard === 'ping_pong').length;
  };
  expect(await exchange()).toBe(1);
  laptop.chats.send({ conversationId, authorId: humanId, body: 'Carry on' });
  await meet();
  expect(await exchange()).toBe(2);
  laptop.chats.send({ conversationId, authorId: humanId, body: 'Carry on' });
  await meet();
  for (const { clock } of [home, laptop]) clock.advance(hourMs);
  // The PC that would stop it has forgotten by then how it began.
  expect(await exchange(1, 8)).toBe(3);
});

test('a model that the person pins on another PC takes the place of what the agent had chosen next', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  await meet();
  setNextRoute(home.kv, mara, { modelId: 'openai:large', at: home.clock.now() });
  laptop.agents.update(mara, { role: 'Editor' });
  await meet();
  expect(wishesFor(home, mara)?.modelId).toBe('openai:large');
  laptop.agents.update(mara, { modelPolicy: { pin: 'openai:small' } });
  await meet();
  expect(wishesFor(home, mara)).toBeUndefined();
});

test('nobody is asked about a line that an agent on another PC has answered, and a quiet line is looked at there', async () => {
  const { home, laptop, carry, meet } = await twoOpenPcs();
  const [mara = '', ben = ''] = ['Mara', 'Ben'].map((name) => home.agents.create({ name, createdBy: humanId }).id);
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara, ben], createdBy: humanId }).id;
  await meet();
  const ask = (silent?: boolean) =>
    laptop.chats.send({ conversationId, authorId: humanId, body: 'Who has the key?', silent });
  const nudges = () => [mara, ben].filter((id) => laptop.wakes.hasKey(id, unansweredKey(conversationId)));
  ask();
  expect(nudges()).toHaveLength(1);
  const [nudge] = laptop.wakes.list(mara).filter(({ reason }) => reason === 'review');
  const passedOn = wakeFromWire({ ...wakeToWire(nudge!, 'w', 0) }, 0);
  expect(passedOn?.coalesceKey).toBe(unansweredKey(conversationId));
  await carry(laptop, home);
  const answer = home.chats.postAgentMessage(conversationId, ben, undefined, { body: '', state: 'streaming' });
  await carry(home, laptop);
  expect(nudges()).toHaveLength(1);
  home.chats.messageStore.update({ ...answer, state: 'final', body: 'I have.' });
  await carry(home, laptop);
  expect(nudges()).toEqual([]);

  const look = vi.spyOn(home.dispatcher, 'quietArrived');
  ask(true);
  await carry(laptop, home);
  expect(look).toHaveBeenCalledWith(expect.arrayContaining([mara, ben]));
});

test.each<[string, (services: Services, mara: string, room: string) => unknown]>([
  ['is archived', ({ agents }, mara) => agents.archive(mara)],
  ['loses its chat', ({ chats }, _, room) => chats.remove(room)],
  ['is taken out of its chat', ({ chats }, mara, room) => chats.setMembers(room, { remove: [mara] }, humanId)],
])('an agent that %s on another PC stops working, and nothing else is done twice', async (_, take) => {
  const { home, laptop, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const room = home.chats.create({ title: 'Trip', agentIds: [mara], createdBy: humanId }).id;
  const note = { kind: 'reminder', title: 'Look', spec: { everyMs: dayMs } } as const;
  const { id } = home.scheduler.create({ ...note, ownerId: mara, conversationId: room });
  await meet();
  vi.spyOn(home.turns, 'activity').mockReturnValue([
    { agentId: mara, runId: 'run', conversationId: room, startedAt: 1 },
  ]);
  const stop = vi.spyOn(home.turns, 'cancelRun').mockResolvedValue(true);
  take(laptop, mara, room);
  const { ownerId, payload } = laptop.scheduler.require(id);
  await meet();
  await meet();
  expect(stop.mock.calls).toContainEqual(['run', expect.objectContaining({ kind: 'turn' })]);
  for (const pc of [home, laptop]) expect(pc.scheduler.require(id)).toMatchObject({ ownerId, payload });
});

test("agents here answer a member's line, and nobody answers what the owner's other PC has heard already", async () => {
  const { home, laptop, carry, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  await meet();
  home.agents.update(mara, { deviceId: laptop.pcs.self()?.id });
  await meet();
  home.chats.send({ conversationId, authorId: humanId, body: 'Hello', deliver: false });
  await carry(home, laptop);
  expect(laptop.wakes.list(mara)).toEqual([]);

  const { gates } = laptop.sync;
  gates.incoming = (wire) => ({ wire, personId: 'per_ann00000' });
  home.chats.send({ conversationId, authorId: humanId, body: 'And me?', deliver: false });
  await carry(home, laptop);
  expect(laptop.wakes.list(mara)).toMatchObject([{ reason: 'message', conversationId }]);
});

test('a new PC lets the Manager go that it hired before it joined, unless somebody has written to it', async () => {
  const managers = async (written: boolean) => {
    const { home, laptop, carry } = await twoOpenPcs();
    const own = laptop.agents.list()[0]!;
    const [chat] = laptop.chats.list({ forMember: own.id });
    const task = laptop.tasks.create({ title: 'Pack', createdBy: humanId });
    ensureTaskRoom(laptop, task.id, own.id);
    if (written) laptop.chats.send({ conversationId: chat!.id, authorId: humanId, body: 'Hello', deliver: false });
    laptop.db.run('UPDATE devices SET paired_at = ? WHERE self = 0', [laptop.clock.now() + hourMs]);
    await carry(laptop, home, { first: true });
    await carry(home, laptop, { first: true });
    await new Promise(setImmediate);
    expect(laptop.chats.get(task.id)).toBeDefined();
    const names = laptop.agents.list().map(({ name }) => name);
    return [home.agents.list().length, names, laptop.chats.get(chat!.id) !== undefined];
  };
  expect([await managers(false), await managers(true)]).toEqual([
    [2, ['Manager'], false],
    [2, ['Manager', 'Manager 2'], true],
  ]);
});

test('of two agents that were given one name on two PCs, one gets a number', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const ben = home.agents.create({ name: 'Ben', createdBy: humanId }).id;
  await meet();
  for (const pc of [home, laptop]) pc.agents.create({ name: 'Zoe', createdBy: humanId });
  const max = laptop.agents.create({ name: 'Max', createdBy: humanId }).id;
  home.agents.update(ben, { name: 'max' });
  const told = [home, laptop].map(({ notifications }) => vi.spyOn(notifications, 'notify'));
  await meet();
  for (const { agents } of [home, laptop]) {
    const names = agents.list().map(({ name }) => name);
    expect(names.sort()).toEqual(['Manager', 'Manager 2', 'Max 2', 'Zoe', 'Zoe 2', 'max']);
    expect(agents.get(max)?.name).toBe('Max 2');
  }
  expect(told.map(({ mock }) => mock.calls.length)).toEqual([0, 2]);
});

test('an agent ends its work on a task that the person drops, gives away, deletes or pauses on another PC', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const [mara, ben] = ['Mara', 'Ben'].map((name) => home.agents.create({ name, createdBy: humanId }).id) as [
    string,
    string,
  ];
  const tasks = ['drop', 'give', 'delete', 'pause'].map(
    (title) => home.tasks.create({ title, assigneeKind: 'agent', assigneeId: mara, createdBy: humanId }).id,
  ) as [string, string, string, string];
  const parts = [{ title: 'A', brief: 'Do A', needs: 'check' }];
  const caller = { agentId: mara, runId: 'run', thread: 'main', taskId: tasks[2] };
  const group = home.splits.create(caller, { goal: 'Half of it', parts });
  await meet();
  const turns = tasks.map((taskId) => ({ agentId: mara, runId: taskId, conversationId: taskId, taskId }));
  vi.spyOn(home.turns, 'activity').mockReturnValue(turns as never);
  const cut = vi.spyOn(home.tasks.takenTurnGrace, 'cut').mockReturnValue();

  laptop.tasks.finish(tasks[0], { status: 'dropped', summary: 'No need' }, humanId);
  giveTask(laptop, tasks[1], { kind: 'agent', id: ben }, humanId);
  laptop.tasks.remove(tasks[2], humanId);
  laptop.tasks.pause(tasks[3], humanId);
  expect(home.wakes.list(mara).map(({ taskId }) => taskId)).toEqual(tasks);
  await meet();
  expect(home.wakes.list(mara)).toEqual([]);
  expect(home.splits.list({ groupId: group.id })[0]?.status).toBe('stopped');
  expect(cut.mock.calls.map(([{ taskId }]) => taskId).sort()).toEqual(tasks.slice(0, 3).sort());
});

test('an ask that is answered on one PC is answered on the others, with its to-do or without one', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  const colour = { type: 'choice', question: 'Which colour shall the logo have?', options: ['Red', 'Blue'] };
  const blocks = [
    { ...colour, todo: true },
    { ...colour, todo: false },
    { ...colour, todo: true },
  ];
  const answers = ['Red', 'Blue', 'Blue'];
  const body = blocks.map((block) => `\`\`\`ui\n${JSON.stringify(block)}\n\`\`\``).join('\n');
  const line = home.chats.send({ conversationId, authorId: mara, body: `The printer needs it by noon.\n${body}` });
  ingestBlockTodos(home, line);
  const messageId = line.id;
  await meet();
  expect(laptop.tasks.todos()).toHaveLength(2);

  for (const [blockIndex, choice] of answers.entries())
    laptop.tasks.answer({ messageId, blockIndex, answer: { choice }, by: humanId });
  await meet();
  expect([home.tasks.todos(), laptop.tasks.todos()]).toEqual([[], []]);
  for (const [blockIndex, summary] of answers.entries()) {
    expect(await callMethod(home, 'blocks.state', { messageId, blockIndex })).toEqual({
      state: { answered: true, summary },
    });
    const other = { messageId, blockIndex, answer: { choice: 'Green' }, by: humanId };
    expect(() => home.tasks.answer(other)).toThrow(`This was answered already: ${summary}`);
  }
});

test('a typed task that is sent again to another PC, because its answer was lost, is there once', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const line = { text: 'Buy milk', clientId: 'up_1' };
  const { task } = quickTask(home, line, humanId);
  await meet();
  expect(quickTask(laptop, line, humanId).task.id).toBe(task.id);
});

test('a planned message that both PCs sent while apart, one with other words, is told as changed', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  const plannedAt = home.clock.now() + hourMs;
  const planned = { kind: 'message', title: 'Order a cake', spec: { at: plannedAt }, conversationId } as const;
  const { id } = home.scheduler.create({ ...planned, ownerId: humanId });
  await meet();
  laptop.scheduler.update(id, { payload: { body: 'Order a pie' } });
  for (const pc of [home, laptop]) {
    for (const { clock } of [home, laptop]) clock.advance(hourMs);
    fireSchedule(pc, pc.scheduler.require(id), plannedAt);
  }
  await meet();
  await meet();
  for (const { chats } of [home, laptop]) {
    const bodies = chats.messages(conversationId).map(({ body }) => body);
    expect(bodies.sort()).toEqual([
      expect.stringMatching(/^Message #\d was edited$/),
      'Order a pie',
      'Scheduled · a message',
    ]);
  }
});

test('an agent’s planned message that both PCs sent was edited by nobody, though each links its file to another place', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const hire = (name: string) => home.agents.create({ name, createdBy: humanId }).id;
  const [mara, ben] = [hire('Mara'), hire('Ben')];
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara, ben], createdBy: humanId }).id;
  const spec = { at: home.clock.now() + hourMs };
  const planned = { kind: 'message', title: 'Read [it](plan.md)', spec, conversationId } as const;
  const { id } = home.scheduler.create({ ...planned, ownerId: mara });
  await meet();
  for (const pc of [home, laptop]) {
    writeFileSync(join(pc.paths.workspace, 'plan.md'), 'First we plan.');
    pc.clock.advance(hourMs);
    fireSchedule(pc, pc.scheduler.require(id), spec.at);
  }
  await meet();
  await meet();
  const bodies = home.chats.messages(conversationId).map(({ body }) => body);
  expect(bodies).toEqual(['Scheduled · a message', expect.stringMatching(/^Read \[it\]\(\/.*plan\.md\)$/)]);
});

test('what a colleague brings to one PC counts on the others, too', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const ann = home.people.save({ name: 'Ann' }).id;
  await meet();
  home.tasks.create({ title: 'Buy milk', createdBy: ann, assigneeKind: 'human', assigneeId: ann });
  await meet();
  const counts = [home, laptop].map(({ kv }) => kv.get('people.brought', `${ann}/tasks`));
  expect(counts).toMatchObject([{ count: 1 }, { count: 1 }]);
});
