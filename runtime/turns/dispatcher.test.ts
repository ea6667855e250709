import { expect, test, vi } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { colour, reason } from '../../tests/support/asking-company.ts';
import { callMethod } from '../../tests/support/call-method.ts';
import { useFakeTimers } from '../../tests/support/fake-timers.ts';
import { ownersStop, settled, testTurns } from '../../tests/support/test-turns.ts';
import { openDirectChat } from '../org/chats/direct/open-direct-chat.ts';
import { quoteIntoTaskRoom } from '../org/task-rooms/room-note.ts';
import { ensureTaskRoom } from '../org/task-rooms/task-room.ts';
import { postBlockedLine } from '../security/requests/tell-outcome.ts';
import { ownersWords } from '../visibility/whose-words.ts';
import type { RamGate } from './ram-gate/ram-gate.ts';

const minute = 60_000;

test('an agent has one turn at a time, for one chat, and a paused one has none until it is resumed', async () => {
  const { services, chat, say, next, attempts, answers, ben } = await testTurns();
  const [one, two] = [chat([ben]), chat([ben])];
  services.agents.update(ben, { status: 'paused' });
  say(one, 'First');
  services.clock.advance(1);
  say(two, 'Second');
  await settled();
  expect(attempts).toEqual([]);

  services.agents.update(ben, { status: 'idle' });
  const first = await next();
  expect(first.text).toMatch(/^\[[^\]]*\] First$/);
  expect(attempts).toEqual([]);
  await first.end('One <idle/>');
  await (await next()).end('Two <idle/>');
  expect([answers(one), answers(two)]).toMatchObject([[{ body: 'One' }], [{ body: 'Two' }]]);
  expect(services.wakes.list(ben)).toEqual([]);
  expect(services.log.problems()).toEqual([]);
});

test('of agents that wake together one starts at a time, first the one that a person waits for', async () => {
  const { services, chat, say, attempts, mara, ben, ida, theo } = await testTurns();
  for (const agentId of [mara, ben, ida])
    services.wakes.wake({ wokenBy: ownersWords, agentId, reason: 'schedule', note: 'Look' });
  say(chat([theo]), 'Hello');
  const startedTogether: string[][] = [];
  for (let known = 0; known < 4; known = attempts.length) {
    await new Promise(setImmediate);
    if (attempts.length > known) startedTogether.push(attempts.slice(known).map(({ agentId }) => agentId));
  }
  expect(startedTogether).toEqual([[theo], [mara], [ben], [ida]]);
});

test('what nobody heard is journalled as kept, and the agent hears of it once, in its next turn', async () => {
  const { services, chat, say, next, answers, ben, theo } = await testTurns();
  const group = chat([ben, theo]);
  services.agents.update(theo, { status: 'paused' });
  say(group, 'Names nobody');
  const { runId, end } = await next();
  await end('Not mine');
  expect(services.runs.items(runId).find(({ data }) => data.answer)?.data.visibility).toBe('internal');
  for (const isTold of [true, false]) {
    say(group, '@Ben and now?');
    const turn = await next();
    expect(turn.text.includes('reached nobody')).toBe(isTold);
    await turn.end('Now this');
  }
  expect(answers(group)).toMatchObject([{ body: 'Now this' }, { body: 'Now this' }]);
});

test('half an answer stays and says why it ended, and only the person asks for the rest; an empty one is tried again', async () => {
  const { services, chat, say, next, pass, attempts, answers, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'Tell me all');
  const cut = await next();
  for (const delta of ['It begins', ' with a']) cut.onEvent({ type: 'text', delta });
  await cut.end({ stop: 'error', error: { code: 'internal', message: 'Cut off.', details: { cutOff: true } } });
  await pass(minute);
  const half = { state: 'failed', body: 'It begins with a', meta: { error: 'Cut off.' } };
  expect([answers(room), attempts]).toMatchObject([[half], []]);

  callMethod(services, 'messages.retry', { messageId: answers(room)[0]?.id });
  const retry = await next();
  expect(JSON.stringify(retry.input)).toContain('It begins with a');
  await retry.end('');
  const nextTry = services.clock.now() + minute;
  const empty = { state: 'failed', meta: { error: 'The model gave an empty answer.', nextTry } };
  expect(answers(room)).toMatchObject([half, empty]);
  await pass(minute);
  await (await next()).end('dragon. <idle/>');
  expect(answers(room)).toMatchObject([half, { state: 'final', body: 'dragon.' }]);
});

test('whoever asked a group reads there that its lead cannot answer either', async () => {
  const { chat, say, pass, attempts, answers, ben, mara } = await testTurns();
  const room = chat([ben, mara]);
  say(room, 'Who can do this?');
  for (let minutes = 0; minutes <= 5; minutes += 1) {
    expect(answers(room)).toEqual([]);
    for (const attempt of attempts.splice(0))
      await attempt.end({ stop: 'error', error: { code: 'internal', message: 'It broke.' } });
    await pass(minute);
  }
  expect(answers(room)).toMatchObject([
    { authorId: mara, state: 'failed', meta: { error: 'It broke.', nextTry: expect.any(Number) } },
  ]);
  await attempts.shift()?.end(`<chat to="${room}">I can.</chat> <idle/>`);
  expect(answers(room)).toMatchObject([{ state: 'final', body: 'I can.' }]);
});

test('an ask is a to-do as soon as its line is stored, so a crash leaves none that nobody was asked', async () => {
  const { services, chat, say, next, ben } = await testTurns();
  const ask = (id: string) => `${reason}\n\n\`\`\`ui\n${JSON.stringify({ ...colour, id })}\n\`\`\``;
  const todos: number[] = [];
  for (const event of ['message.created', 'message.updated'] as const) {
    services.bus.on(event, ({ id, authorId, state }) => {
      if (authorId === ben && state === 'final') todos.push(services.tasks.repo.personTodosOfLine(id).length);
    });
  }
  const room = chat([ben]);
  for (const answer of [ask('one'), `<chat to="${room}">${ask('two')}</chat>`]) {
    say(room, 'Flyers');
    await (await next()).end(answer);
  }
  expect(todos).toEqual([1, 1]);
});

test('after a break the agent hears that its closing words reached nobody', async () => {
  const { chat, say, next, pass, answers, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'Which colour?');
  await (await next()).end({ text: 'Blue', stop: 'interrupted' });
  await pass(5 * minute);
  const resumed = await next();
  expect(resumed.text).toContain('No answer of mine to #1 was posted');
  await resumed.end('Blue');
  say(room, 'Thanks');
  expect((await next()).text).not.toContain('No answer of mine');
  expect(answers(room).map(({ body }) => body)).toEqual(['Blue']);
});

test('after a stop the agent hears that the work is over, and with Retry that its answer is awaited', async () => {
  const { services, chat, say, next, answers, ben } = await testTurns();
  const room = chat([ben]);
  const stopped = 'A person stopped my last turn here.';
  say(room, 'Sort my receipts');
  await services.turns.cancelRun((await next()).runId, ownersStop);
  await callMethod(services, 'messages.retry', { messageId: answers(room).at(-1)!.id });
  const again = await next();
  expect(again.text).not.toContain(stopped);
  await services.turns.cancelRun(again.runId, { ...ownersStop, kind: 'allWork' });
  say(room, 'Book the parcel');
  const other = await next();
  expect(other.text).toContain(stopped);
  expect(other.text).not.toContain('I answer now, whole');
  await other.end('Booked.');
  say(room, 'And the train');
  const train = await next();
  expect(train.text).not.toContain(stopped);
  await services.turns.cancelRun(train.runId, ownersStop);
  say(chat([ben]), 'Water the plants');
  expect((await next()).text).toContain(`A person stopped my last turn, in ${room}.`);
});

test('Resume sets nothing to work that the Stop had reached, though the app ended before the turn did', async () => {
  const { services, chat, say, next, crash, attempts, answers, ben, ida } = await testTurns({ deaf: true });
  const room = chat([ben]);
  say(room, 'Book the train');
  const { id } = await callMethod(services, 'tasks.create', { title: 'Sort my receipts', to: ida });
  await next();
  await next();
  void services.workStop.stop();
  await settled();
  await crash();
  expect(answers(room)).toMatchObject([{ state: 'stopped' }]);
  services.clock.advance(1);
  say(room, 'Water the plants');
  await services.workStop.resume();
  const { text } = await next();
  expect(text).toContain('A person stopped my last turn here.');
  expect(text).toContain('Water the plants');
  expect(text).not.toContain('Book the train');
  expect([attempts, services.tasks.repo.get(id)?.waitingOn?.on]).toEqual([[], 'paused']);
});

test.each(['pressed', 'typed', 'a reply'])(
  'an answer that is %s goes to the work for which the agent asked, and a stop reaches that',
  async (how) => {
    const { services, say, next, ben } = await testTurns();
    const { id } = services.tasks.create({ title: 'Paint the door', assigneeId: ben, createdBy: humanId });
    const direct = openDirectChat(services, humanId, ben)!;
    const ask = '```ui\n{"type":"choice","title":"Which colour?","options":["Red","Blue"],"todo":true}\n```';
    await (await next()).end(`<chat to="${direct}">${ask}</chat>`);
    const [todo] = services.tasks.todos();
    if (how === 'pressed') services.tasks.answer({ taskId: todo!.id, answer: { choice: 'Red' }, by: humanId });
    else say(direct, 'Red', { replyTo: how === 'typed' ? undefined : todo!.messageId });
    await services.turns.cancelRun((await next()).runId, ownersStop);
    expect(services.tasks.require(id).waitingOn?.on).toBe('paused');
    expect(services.wakes.list(ben)).toEqual([]);
  },
);

test('work that goes on where its line counts as read, as after a move, shows its stop', async () => {
  const { services, chat, say, next, restart, answers, ben } = await testTurns();
  const room = chat([ben]);
  const { seq } = say(room, 'Sort my receipts');
  await next();
  services.chats.markRead(room, ben, seq);
  await restart();
  await services.turns.cancelRun((await next()).runId, ownersStop);
  expect(answers(room)).toMatchObject([{ state: 'stopped' }]);
});

test('an agent that goes on after a failure hears that a line it had read was edited, and else reads it as it is', async () => {
  const { services, chat, say, next, pass, ben } = await testTurns({ engine: { caps: { dynamicTools: true } } });
  const room = chat([ben]);
  const edit = (id: string, body: string) => services.chats.edit(id, body, 'human');
  const { id } = say(room, 'Book the train');
  edit(id, 'Book the night train');
  const failed = await next();
  expect(failed.text).toContain('Book the night train');
  expect(failed.text).not.toContain('it now reads');
  await failed.callTool('files.list', {}, 'c1');
  await failed.end({ stop: 'error', error: { code: 'internal', message: 'Failed.' } });
  edit(id, 'Book the plane');
  await pass(5 * minute);
  expect((await next()).text).toContain('it now reads: "Book the plane"');
});

test('half an answer that an update cut off is no part of what the agent takes for said', async () => {
  const { chat, say, next, restart, answers, ben } = await testTurns({ engine: { caps: { dynamicTools: true } } });
  const room = chat([ben]);
  say(room, 'Tell me all');
  const cut = await next();
  cut.onStep?.('I ask the shop.');
  cut.onEvent({ type: 'tool_start', callId: 'c', name: 'shop.list', args: {}, own: true });
  cut.onEvent({ type: 'tool_end', callId: 'c', ok: true, summary: 'None' });
  cut.onEvent({ type: 'text', delta: 'It begins with a' });
  await restart();
  const again = await next();
  const read = JSON.stringify([again.history, again.input]);
  expect(read).toContain('I ask the shop.');
  expect(read).not.toContain('It begins with a');
  expect(read).toContain('I write it again, whole.');
  await again.end('It begins with a dragon.');
  expect(answers(room).map(({ body }) => body)).toEqual(['It begins with a dragon.']);
});

test('work that failed while the clock was a month ahead is not put off by a month', async () => {
  const { chat, say, next, pass, attempts, ben } = await testTurns();
  say(chat([ben]), 'Which colour?');
  const turn = await next();
  await pass(30 * 24 * 60 * minute);
  await turn.end({ stop: 'error', error: { code: 'internal', message: 'Broken.' } });
  expect(attempts).toEqual([]);
  await pass(-30 * 24 * 60 * minute);
  await pass(5 * minute);
  await (await next()).end('Blue');
});

test('a steered line counts once the engine confirms it, and that of another chat once a block follows it there', async () => {
  const steered: { text: string; taken?: () => void }[] = [];
  const steer = async (_: string, text: string, taken?: () => void) => steered.push({ text, taken }) > 0;
  const { services, chat, say, next, attempts, ben } = await testTurns({ engine: { steerConfirms: true, steer } });
  const [own, answered, other] = [chat([ben]), chat([ben]), chat([ben])];
  say(own, 'Start');
  const turn = await next();
  turn.onEvent({ type: 'text', delta: `<chat to="${other}">Good morning.</chat>` });
  await settled();
  for (const chatId of [own, answered, other]) say(chatId, `Seen in ${chatId}`);
  await settled();
  const heard = () => services.turns.activity()[0]?.heard;
  expect(heard()).toBeUndefined();
  for (const { taken } of steered) taken?.();
  const writtenAt = (chatId: string) => services.chats.messages(chatId).at(-1)?.createdAt;
  expect(heard()).toEqual({ [own]: writtenAt(own), [answered]: writtenAt(answered), [other]: writtenAt(other) });
  say(own, 'Never seen');
  const missed = vi.fn();
  expect(await services.turns.tell(ben, turn.runId, 'A note', missed)).toBe('taken');
  await turn.end(`<chat to="${answered}">Yes</chat>`);
  expect(missed).toHaveBeenCalledOnce();
  expect(await services.turns.tell(ben, turn.runId, 'Too late')).toBe('held');

  const later: string[] = [];
  while (attempts.length > 0) {
    const attempt = await next();
    later.push(attempt.text.replace(/\[.*?\] /g, ''));
    await attempt.end('<idle/>');
  }
  expect(later.sort()).toEqual(['Never seen', `Seen in ${other}`]);
});

test("what was said in a task's room during the task's turn comes once, when the turn ends with words there", async () => {
  const steer = vi.fn(async () => true);
  const { services, say, next, attempts, answers, ben } = await testTurns({ engine: { steer } });
  const { id } = services.tasks.create({ title: 'Buy filters', assigneeId: ben, createdBy: 'human' });
  const turn = await next();
  say(ensureTaskRoom(services, id, ben).id, 'To the storeroom, please');
  await settled();
  expect(steer).toHaveBeenCalledOnce();
  await turn.end('Ordered. <idle/>');
  expect(answers(id).map(({ body }) => body)).toEqual(['Ordered.']);
  expect(attempts).toEqual([]);
});

test('an answer behind the notice of a declined step is not read to its own author', async () => {
  const { services, chat, say, next, ben } = await testTurns();
  const chatId = chat([ben]);
  say(chatId, 'How much disk is free?');
  const turn = await next();
  postBlockedLine(services, { agentId: ben, capability: 'commands', chatId, summary: 'Run df -h' }, 'Dana declined it');
  await turn.end('I cannot say.');
  say(chatId, 'Never mind');
  expect((await next()).text.replace(/\[.*?\] /g, '')).toBe('Never mind');
});

test('an important line goes first when the turn cannot take it, and the work it cut off comes after', async () => {
  const { services, chat, say, next, ben } = await testTurns();
  const [slow, pressing] = [chat([ben]), chat([ben])];
  say(slow, 'Long work');
  await next();
  services.clock.advance(1);
  say(pressing, 'Fire', { priority: 'important' });
  const urgent = await next();
  expect(urgent.text).toContain('Fire');
  await urgent.end('Out');
  expect((await next()).text).toMatch(/^My last turn was interrupted\. I continue.*Long work$/s);
});

test.each(['answered', 'stopped'])(
  'a failed line that was retried by hand and %s is not tried once more',
  async (end) => {
    const { services, chat, say, next, pass, attempts, answers, ben } = await testTurns();
    const room = chat([ben]);
    say(room, 'Pay the rent');
    await (await next()).end({ stop: 'error', error: { code: 'internal', message: 'Broken.' } });
    await callMethod(services, 'messages.retry', { messageId: answers(room)[0]!.id });
    const retry = await next();
    await (end === 'answered' ? retry.end('Paid <idle/>') : services.turns.cancelRun(retry.runId, ownersStop));
    await pass(5 * minute);
    expect(attempts.map(({ text }) => text)).toEqual([]);
  },
);

test('work that is given up is told to the person and stays in the agent’s sight', async () => {
  const { services, next, pass, heard, ben } = await testTurns();
  const notices = heard('notify');
  services.wakes.wake({ wokenBy: ownersWords, agentId: ben, reason: 'schedule', note: 'Pay the rent' });
  for (const wait of [minute, 2 * minute, 30 * minute]) {
    await (await next()).end({ stop: 'error', error: { code: 'internal', message: 'Broken on this PC.' } });
    await pass(wait);
  }
  expect(notices).toMatchObject([{ kind: 'blocker', body: 'Broken on the PC.' }]);
  expect((await next()).text).toMatch(
    /^My last turn failed \(Broken on this PC\.\) and nothing restarted it.*Pay the rent$/s,
  );
});

test.each([
  ['that ended gives its work back', 'failed', ['Hello']],
  ['that the person stopped stays stopped', 'interrupted', []],
])('once an end can be written that a full disk held up, a turn %s', async (_, status, comesBack) => {
  const { services, chat, say, next, pass, attempts, ben } = await testTurns();
  say(chat([ben]), 'Hello');
  const { runId, end } = await next();
  const fullDisk = vi.spyOn(services.db, 'tx').mockImplementation(() => {
    throw new Error('database or disk is full');
  });
  useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await (status === 'failed' ? end('Good morning') : services.turns.cancelRun(runId, ownersStop));
  expect(services.runs.get(runId)?.status).toBe('running');
  fullDisk.mockRestore();
  vi.advanceTimersByTime(5000);
  expect(services.runs.get(runId)?.status).toBe(status);
  await pass(5 * minute);
  expect(attempts.map(({ text }) => text)).toEqual(comesBack.map((text) => expect.stringContaining(text)));
});

test('an end that cannot be stored leaves nothing half done, and the work comes back', async () => {
  const { services, chat, say, next, pass, answers, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'Hello');
  const turn = await next();
  vi.spyOn(services.runs, 'end').mockImplementationOnce(() => JSON.parse('{'));
  await turn.end('Hi');
  expect(answers(room)).toEqual([]);
  await pass(minute);
  await (await next()).end('Hi');
  expect(answers(room)).toMatchObject([{ body: 'Hi' }]);
});

test('a turn that waits for memory says so, and a stop ends it before any engine starts', async () => {
  const acquire: RamGate['acquire'] = ({ signal }, report) => {
    report({ freeMiB: 1, reservedMiB: 0, targetMiB: 2 });
    return new Promise((resolve) => signal.addEventListener('abort', () => resolve(undefined)));
  };
  const { services, chat, say, attempts, ben } = await testTurns({ ramGate: { acquire } });
  const room = chat([ben]);
  say(room, 'Hello');
  await settled();
  expect(services.turns.activity()).toMatchObject([{ note: 'Waiting for available memory' }]);
  expect(await services.turns.interrupt(ben, ownersStop, chat([ben]))).toBe(false);
  expect(await services.turns.interrupt(ben, ownersStop, room)).toBe(true);
  expect([attempts, services.wakes.list(ben), services.runs.list(ben, 5)]).toMatchObject([
    [],
    [],
    [{ status: 'interrupted' }],
  ]);
});

test('a quiet engine is cut off, and let go of when it does not stop; what it says later counts for nothing', async () => {
  const { services, chat, say, next, answers, ben } = await testTurns({ deaf: true });
  vi.spyOn(services.decisions, 'decide').mockResolvedValue({ confidence: 0, by: 'none' });
  useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const room = chat([ben]);
  say(room, 'Hello');
  const turn = await next();
  turn.onEvent({ type: 'tool_start', callId: 'c1', name: 'shell', args: {}, own: true });
  vi.advanceTimersByTime(60 * minute);
  expect(turn.signal.aborted).toBe(false);
  turn.onEvent({ type: 'tool_end', callId: 'c1', ok: true });
  vi.advanceTimersByTime(11 * minute);
  await settled();

  turn.onEvent({ type: 'text', delta: `<chat to="${room}">Late</chat>` });
  expect(await turn.callTool('chat.send', {}, 'c2')).toMatchObject({ isError: true });
  await turn.end('Late');
  const items = services.runs.items(turn.runId);
  expect(items.find(({ name }) => name === 'tool.timeout')?.data.action).toBe('wait');
  expect(items.filter(({ name }) => name !== 'tool.timeout')).toMatchObject([
    { effectStatus: 'confirmed' },
    { kind: 'tool_result' },
    { data: { released: true } },
    { data: { stalled: 600 } },
    { kind: 'error' },
  ]);
  expect(answers(room)).toMatchObject([{ state: 'failed' }]);
  expect(services.turns.activity()).toEqual([]);
});

test('words that turn out to be thinking leave the chat, and a colleague never sees them', async () => {
  const { services, chat, say, next, answers, ben, ida, ann } = await testTurns();
  const [room, shared] = [chat([ben]), chat([ida], { people: [ann] })];
  await services.secrets.save({ id: 'door', label: 'Door', kind: 'note', value: 'open sesame' });
  say(shared, 'Hello');
  (await next()).onEvent({ type: 'text', delta: 'Let me look' });
  say(room, 'Hello');
  const turn = await next();
  turn.onEvent({ type: 'text', delta: 'Let me look open ses<cha' });
  await expect.poll(() => answers(room)).toMatchObject([{ state: 'streaming', body: 'Let me look' }]);
  expect(answers(shared)).toEqual([]);
  turn.onEvent({ type: 'commentary', text: 'Let me look' });
  expect(answers(room)).toEqual([]);

  turn.onEvent({ type: 'text', delta: 'Found' });
  await expect.poll(() => answers(room)).toHaveLength(1);
  say(room, 'Meanwhile', { silent: true });
  await turn.end('Found it');
  expect(services.chats.messages(room).map(({ body }) => body)).toEqual(['Hello', 'Meanwhile', 'Found it']);
});

test('words around a block that went nowhere answer the owner, and no chat that a colleague reads', async () => {
  const { chat, say, next, answers, ben, ida, ann } = await testTurns();
  const [room, shared] = [chat([ben]), chat([ida], { people: [ann] })];
  for (const place of [room, shared]) {
    say(place, 'Hello');
    await (await next()).end('<chat to="9.9.9">Lost</chat> I tell Ann nothing of it.');
  }
  expect(answers(room)).toMatchObject([{ body: 'I tell Ann nothing of it.' }]);
  expect(answers(shared)).toEqual([]);
});

test('a task’s turn is told its task, and in its room answers the words that asked for it', async () => {
  const { services, chat, say, next, answers, ben, theo } = await testTurns();
  services.dispatcher.hold(ben, 'test', minute);
  services.agents.update(theo, { status: 'paused' });
  const { id } = services.tasks.create({ title: 'Book the train', assigneeId: ben, createdBy: 'human' });
  quoteIntoTaskRoom(services, id, say(chat([theo]), 'Book me the early one'));
  services.dispatcher.release(ben, 'test');
  const first = await next();
  expect(first.text).toContain(`my task ${id}: "Book the train"`);
  expect(first.text).toContain('a question in an answer stands on no list');
  await first.end('<idle/>');
  services.wakes.wake({ wokenBy: ownersWords, agentId: ben, reason: 'schedule', conversationId: id, taskId: id });
  const turn = await next();
  expect(turn.text).toContain('the early one');
  await turn.end('It leaves at six.');
  expect(answers(id)).toMatchObject([{ body: 'It leaves at six.' }]);
});

test('while ids change, nobody opens a browser in a profile that is about to be another agent’s', async () => {
  const { services, ben } = await testTurns();
  const { browsers, dispatcher } = services;
  const open = () => browsers.openForPerson(ben, 'about:blank');
  await dispatcher.betweenTurns(() => expect(open()).rejects.toThrow('ids change'));
});

test('one process is kept for what people say, and a line that finds none hears how many are at work', async () => {
  const caps = { dynamicTools: true, images: true, structured: true, trace: true, ownTools: 'asks' } as const;
  const env = { OSTREL_HEAVY_SLOTS: '2' };
  const { services, chat, say, next, attempts, ben, ida, theo, mara } = await testTurns({ engine: { caps }, env });
  for (const agentId of [ben, ida])
    services.wakes.wake({ wokenBy: ownersWords, agentId, reason: 'schedule', note: 'Go on' });
  const long = await next();
  expect(attempts).toEqual([]);
  say(chat([theo]), 'Hello');
  const asked = await next();
  expect(asked.text).toContain('Hello');
  say(chat([mara]), 'Hello');
  await settled();
  expect(services.dispatcher.heldWork(mara)).toMatchObject({ cause: 'crowded', count: 2 });
  await asked.end('Hi');
  expect((await next()).text).toContain('Hello');
  await long.end('Done <idle/>');
});
