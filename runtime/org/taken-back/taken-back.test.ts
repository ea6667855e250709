import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { isRequest } from '../../../common/records/is-request.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { testWork } from '../../../tests/support/test-work.ts';
import type { GateRequest } from '../../security/gate/gate-request.ts';
import { twoOpenPcs } from '../../sync/kinds/tables/two-open-pcs.test-support.ts';
import { resultText } from '../../tools/tool-result.ts';
import { addProbe } from '../../tools/tools.test-support.ts';
import { ingestBlockTodos } from '../chat-blocks/block-todos.ts';

/** A company whose agents book by a tool that asks first. What was booked stands in `booked`. */
async function bookingCompany() {
  const company = await testTurns({ engine: { steerConfirms: true, steer: async () => true } });
  const { services } = company;
  services.settings.update({ security: { mode: 'secure' } });
  const booked: unknown[] = [];
  const run = ({ what }: { what?: string }) => booked.push(what);
  addProbe(services, { name: 'shop.look', category: 'read', needs: {}, run });
  addProbe(services, { name: 'shop.book', category: 'communicate', needs: { gate: 'message' }, run });
  return { ...company, booked, tasks: services.tasks };
}

/** Ben has asked in his 1:1 whether to book, and the owner has said yes. */
async function benMayBook(
  answerIn: 'button' | 'words',
  before?: (todoId: string, company: Awaited<ReturnType<typeof bookingCompany>>) => unknown,
) {
  const company = await bookingCompany();
  const { services, tasks, chat, say, next, ben } = company;
  const room = chat([ben]);
  const ask = '```ui\n{"type":"approve","title":"Book the train?","todo":true}\n```';
  ingestBlockTodos(services, say(room, ask, { authorId: ben, deliver: false }));
  const [todo] = tasks.todos();
  before?.(todo!.id, company);
  if (answerIn === 'button') tasks.answer({ taskId: todo!.id, answer: { approved: true }, by: humanId });
  else say(room, 'Yes, book it');
  const line = services.chats.messages(room).at(-1)!;
  const undo = async () => {
    tasks.undo(todo!.id, humanId);
    await settled();
  };
  return { ...company, line, todo: todo!, undo, start: next };
}

test.each(['button', 'words'] as const)(
  'a yes by %s that is taken back stops the agent before its next step, and the question is open again',
  async (how) => {
    const { services, tasks, todo, undo, start, attempts, booked } = await benMayBook(how);
    const turn = await start();
    const asked = turn.callTool('shop.book', { what: 'train' }, 'call_1');
    await expect.poll(() => services.security.requests()).toHaveLength(1);
    await undo();
    expect(resultText(await asked)).toContain('what I work on changed');
    expect(resultText(await turn.callTool('shop.look', { what: 'train' }, 'call_2'))).toContain(
      'took back the answer to my question "Book the train?"',
    );
    expect([services.security.requests(), booked, tasks.require(todo.id).status]).toEqual([[], [], 'open']);
    await turn.end('I leave it. <idle/>');
    expect(attempts.map(({ text }) => text)).toEqual([]);
  },
);

test('a yes that its agent has not read goes without a word', async () => {
  const { undo, attempts } = await benMayBook('button');
  await undo();
  await settled();
  expect(attempts.map(({ text }) => text)).toEqual([]);
});

test('an agent that went by a yes to its end is woken, to say what it did', async () => {
  const { undo, start } = await benMayBook('button');
  await (await start()).end('Booked.');
  await undo();
  expect((await start()).text).toContain('took back the answer to my question "Book the train?"');
});

test('what a wrong "Done" let begin stops and waits again, until it is done', async () => {
  const { tasks, next, attempts, pass, ben, ida, mara } = await bookingCompany();
  const add = (title: string, assigneeId: string, more = {}) =>
    tasks.create({ title, assigneeId, createdBy: mara, ...more }).id;
  const check = add('Check the list', ben);
  await next();
  const print = add('Print the list', ida, { dependsOn: [check] });
  tasks.finish(check, { status: 'done', summary: 'Checked' }, humanId);
  const turns = [await next(), await next()];
  const printing = turns.find(({ text }) => text.includes('Print the list'));
  expect(tasks.require(print).status).toBe('open');
  tasks.undo(check, humanId);
  await settled();
  expect(printing?.signal.aborted).toBe(true);
  expect(tasks.require(print)).toMatchObject({ status: 'waiting', waitingOn: { ids: [check] } });
  expect((await next()).text).toContain('reopened my task "Check the list"');
  expect(attempts).toHaveLength(0);
  tasks.finish(check, { status: 'done', summary: 'Checked at last' }, humanId);
  await pass(minuteMs);
  const again = [await next(), await next()].find(({ text }) => text.includes('Print the list'));
  expect(again?.text).not.toContain('stopped my last turn');
});

test.each(['a to-do', 'a question'])(
  'who ticks %s, and takes it back, again and again, does not wake its agents each time, and they hear how it ends',
  async (what) => {
    const { services, tasks, attempts, pass, ben, ida } = await bookingCompany();
    const widget = what === 'a question' ? { type: 'confirm', instructions: 'Call' } : undefined;
    const call = tasks.create({ title: 'Call', createdBy: ben, assigneeKind: 'human', widget }).id;
    tasks.create({ title: 'Print', createdBy: humanId, assigneeId: ida, dependsOn: [call] });
    const turns: string[] = [];
    const wait = async (ms: number) => {
      await pass(ms);
      for (let turn = attempts.shift(); turn; turn = attempts.shift()) {
        turns.push(`${services.agents.get(turn.agentId)?.name}: ${turn.text}`);
        await turn.end('<idle/>');
      }
    };
    const tick = () =>
      widget
        ? tasks.answer({ taskId: call, answer: { done: true }, by: humanId })
        : tasks.finish(call, { status: 'done', summary: 'Done' }, humanId);
    for (let times = 0; times < 10; times++) {
      tick();
      await wait(3 * secondMs);
      tasks.undo(call, humanId);
      await wait(3 * secondMs);
    }
    // Twenty acts of a minute, each of which is news for two agents.
    expect(turns.length).toBeLessThan(8);
    turns.length = 0;
    tick();
    await wait(minuteMs);
    expect(turns.sort()).toEqual([
      expect.stringMatching(/^Ben: .*(is done|Done)/s),
      expect.stringMatching(/^Ida: .*is done/s),
    ]);
  },
);

test('what an "Always" has opened ends with it, and what others have opened since stays', async () => {
  const { services, tasks, ben } = await bookingCompany();
  const before = services.security.current();
  const allow = async (choice: string, more: Partial<GateRequest>) => {
    const step = { agentId: ben, runId: undefined, summary: 'Step', fingerprint: JSON.stringify(more) };
    void services.security.gate({ ...step, capability: 'commands', ...more });
    await expect.poll(() => tasks.todos()).toHaveLength(1);
    return tasks.answer({ taskId: tasks.todos()[0]!.id, answer: { choice }, by: humanId })!.id;
  };
  const folders = [tempFolder(), tempFolder()].map((folder) => realpathSync(folder));
  const commands = await allow('setting', {});
  const once = await allow('once', { capability: 'publish' });
  const [first, second] = [
    await allow('place', { capability: 'read', path: join(folders[0]!, 'a') }),
    await allow('place', { capability: 'read', path: join(folders[1]!, 'a') }),
  ];
  expect(services.security.current()).toMatchObject({ commands: 'yes', readFolders: folders });
  tasks.undo(commands, humanId);
  tasks.undo(first, humanId);
  expect(services.security.current()).toMatchObject({ commands: 'ask', readFolders: [folders[1]] });
  tasks.undo(second, humanId);
  expect(services.security.current()).toEqual(before);
  // Nobody waits for another answer, and a step that has run stays done.
  expect(tasks.todos()).toEqual([]);
  for (const id of [commands, once]) expect(() => tasks.undo(id, humanId)).toThrow('nothing to undo');
});

test.each(['button', 'words'] as const)(
  'a yes by %s goes with its deleted line, and the question is open again if nobody had read it',
  async (how) => {
    const words = how === 'button' ? 'Yes' : 'Yes, book it';
    for (const isRead of [false, true]) {
      const { services, tasks, line, todo, start, attempts } = await benMayBook(how);
      expect(tasks.require(todo.id).result?.summary).toBe(words);
      if (isRead) await (await start()).end('Booked.');
      services.chats.removeMessage(line.id, humanId);
      await settled();
      const { status, result, ledger } = tasks.require(todo.id);
      expect([status, JSON.stringify([result, ledger])]).toEqual([
        isRead ? 'done' : 'open',
        expect.not.stringContaining(words),
      ]);
      if (!isRead) expect(attempts.map(({ text }) => text)).toEqual([]);
    }
  },
);

test.each(['unread', 'being gone by', 'gone by to its end'] as const)(
  'an answer that is edited while it is %s is the same everywhere, and its agent goes by the new one',
  async (how) => {
    const { services, tasks, line, todo, start } = await benMayBook('words');
    const turn = how === 'unread' ? undefined : await start();
    if (how === 'gone by to its end') await turn!.end('Booked.');
    services.chats.edit(line.id, 'No, walk', humanId);
    await settled();
    const { result, ledger } = tasks.require(todo.id);
    expect(result).toMatchObject({ summary: 'No, walk', answer: { text: 'No, walk' } });
    expect(JSON.stringify(ledger)).not.toContain('Yes');
    expect(services.chats.requireMessage(line.id).meta.answer?.summary).toBe('No, walk');
    const changed = 'changed the answer to my question "Book the train?"';
    if (how === 'being gone by') {
      const step = resultText(await turn!.callTool('shop.look', { what: 'train' }, 'call_1'));
      expect([step.includes(changed), step.includes('No, walk')]).toEqual([true, true]);
    } else {
      const { text } = await start();
      expect([text.includes('No, walk'), text.includes(changed)]).toEqual([true, how !== 'unread']);
    }
  },
);

test('a task that was paused with all agent work says so, and goes on by one word', async () => {
  const { services, tasks, next, attempts, ben } = await bookingCompany();
  const { id } = tasks.create({ title: 'Count the stock', assigneeId: ben, createdBy: humanId });
  await next();
  await services.workStop.stop();
  await services.workStop.resume();
  await settled();
  expect([tasks.require(id).waitingOn, attempts.length]).toMatchObject([{ on: 'paused', byStop: true }, 0]);
  tasks.update(id, { status: 'open' }, humanId);
  expect((await next()).text).toContain('Count the stock');
});

test('whoever has a to-do hears that somebody else has dropped, done or deleted it, also with its quest', async () => {
  const { services, tasks, ann, ben, heard } = await testWork();
  services.settings.update({ profile: { name: 'Dana', timezone: 'UTC' } });
  services.people.save({ id: ann, name: 'Ann', scopes: { spaces: 'all', assignAgents: true } });
  const told = heard('person.notice');
  const quest = tasks.create({ title: 'Roof', kind: 'quest', createdBy: humanId }).id;
  const give = (title: string, more = {}) =>
    tasks.create({ title, createdBy: humanId, assigneeKind: 'human', assigneeId: ann, ...more }).id;
  const ends: [string, (id: string) => unknown, object?][] = [
    [
      'No longer needed, says Dana: Bring the ladder',
      (id) => tasks.finish(id, { status: 'dropped', summary: 'Rain' }, humanId),
    ],
    ['Dana has done already: Bring the ladder', (id) => tasks.finish(id, { status: 'done', summary: 'Done' }, humanId)],
    ['No longer needed, says Dana: Bring the ladder', (id) => tasks.remove(id, humanId)],
    [
      'No longer needed, says Dana: Bring the ladder',
      () => tasks.finish(quest, { status: 'dropped', summary: 'Rain' }, humanId),
      { parentId: quest },
    ],
  ];
  for (const [title, end, more] of ends) {
    const id = give('Bring the ladder', more);
    told.length = 0;
    end(id);
    expect(told.map((notice) => [notice.personId, notice.title])).toEqual([[ann, title]]);
  }
  const silent = [give('Call', { createdBy: ben, widget: { type: 'confirm', instructions: 'Call' } }), give('Sing')];
  told.length = 0;
  tasks.finish(silent[0]!, { status: 'dropped', summary: 'Found out' }, ben);
  tasks.finish(silent[1]!, { status: 'done', summary: 'Done' }, ann);
  expect(told).toEqual([]);
});

test('what is taken back on one PC reaches the agent, the work and the permission on another', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  home.settings.update({ security: { mode: 'secure' } });
  const [ben = '', ida = ''] = ['Ben', 'Ida'].map((name) => home.agents.create({ name, createdBy: humanId }).id);
  const room = home.chats.create({ title: 'Launch', agentIds: [ben], createdBy: humanId }).id;
  const ask = '```ui\n{"type":"approve","title":"Book the train?","todo":true}\n```';
  const question = home.chats.send({ conversationId: room, authorId: ben, body: ask, deliver: false });
  ingestBlockTodos(home, question);
  const [todo] = home.tasks.todos();
  const check = home.tasks.create({ title: 'Check the list', createdBy: humanId }).id;
  const print = home.tasks.create({ title: 'Print', createdBy: humanId, assigneeId: ida, dependsOn: [check] }).id;
  home.tasks.answer({ taskId: todo!.id, answer: { approved: true }, by: humanId });
  home.tasks.finish(check, { status: 'done', summary: 'Checked' }, humanId);
  void home.security.gate({ agentId: ben, runId: undefined, capability: 'commands', summary: 'ls', fingerprint: 'ls' });
  const request = home.tasks.todos().find(isRequest)!.id;
  home.tasks.answer({ taskId: request, answer: { choice: 'setting' }, by: humanId });
  await meet();

  const turns = [
    { agentId: ben, runId: 'run_1', conversationId: room, startedAt: 1 },
    { agentId: ida, runId: 'run_2', taskId: print, startedAt: 1 },
  ];
  vi.spyOn(home.turns, 'activity').mockReturnValue(turns);
  vi.spyOn(home.turns, 'hasLine').mockReturnValue(true);
  const [told, changed] = [vi.spyOn(home.turns, 'tellFirst'), vi.spyOn(home.turns, 'lineChanged')];
  const cut = vi.spyOn(home.turns, 'cancelRun').mockResolvedValue(true);
  for (const id of [todo!.id, check, request]) laptop.tasks.undo(id, humanId);
  await meet();
  // The deletion of the answer and the task that is open again come in any order.
  expect([...told.mock.calls, ...changed.mock.calls]).not.toEqual([]);
  expect(cut).toHaveBeenCalledWith('run_2', expect.objectContaining({ kind: 'taskWaits' }));
  expect([home.security.current().commands, home.tasks.require(print).status]).toEqual(['ask', 'waiting']);
});

test('an edited answer is told to whoever has begun work that had waited for it', async () => {
  const { services, tasks, line, todo, start, ida } = await benMayBook('words', (id, { tasks, ida }) =>
    tasks.create({ title: 'Pack the bags', createdBy: humanId, assigneeId: ida, dependsOn: [id] }),
  );
  const turns = [await start(), await start()];
  const packing = turns.find(({ agentId }) => agentId === ida)!;
  expect(packing.text).toContain('Yes, book it');
  services.chats.edit(line.id, 'No, walk', humanId);
  await settled();
  expect(tasks.require(todo.id).status).toBe('done');
  const step = await packing.callTool('shop.look', { what: 'bags' }, 'call_1');
  expect(resultText(step)).toContain('changed the answer to the question "Book the train?"');
  expect(resultText(step)).toContain('No, walk');
});

test('an answer that is edited on one PC is told to the agent that went by it on another', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const ben = home.agents.create({ name: 'Ben', createdBy: humanId }).id;
  const room = home.chats.create({ title: 'Launch', agentIds: [ben], createdBy: humanId }).id;
  const ask = '```ui\n{"type":"approve","title":"Book the train?","todo":true}\n```';
  ingestBlockTodos(home, home.chats.send({ conversationId: room, authorId: ben, body: ask, deliver: false }));
  const line = home.chats.send({ conversationId: room, authorId: humanId, body: 'Yes, book it' });
  home.chats.markRead(room, ben, line.seq);
  home.wakes.done(home.wakes.waiting([ben]).map(({ id }) => id));
  await meet();
  laptop.chats.edit(line.id, 'No, walk', humanId);
  expect(laptop.wakes.waiting([ben])).toEqual([]);
  await meet();
  expect(home.wakes.waiting([ben])).toMatchObject([
    { note: expect.stringContaining('changed the answer to my question') },
  ]);
});
