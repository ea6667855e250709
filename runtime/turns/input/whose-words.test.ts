import { expect, test } from 'vitest';
import { humanId, systemId } from '../../../common/ids.ts';
import { appSource } from '../../../common/origin.ts';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { aPart } from '../../splits/splits.test-support.ts';
import { noteToOrigin } from '../../splits/tools/tell/deliver-note.ts';
import { answerAsk } from '../../tasks/asks/answer-ask.ts';
import { followUpWaits } from '../../tasks/watch/due/follow-up-waits.ts';
import { MorningPass } from '../../tasks/watch/morning-pass.ts';
import { colleaguesBehind, noteColleagues } from '../../visibility/colleague-turn.ts';
import { inTurnFor } from '../../visibility/turn-now.ts';
import { wordsFor } from '../../visibility/whose-words.ts';
import { letOtherModel } from '../route/other-model.ts';

type Company = Awaited<ReturnType<typeof company>>;

/** Mara works for the owner, for Ann and for a mailbox. */
async function company(options: Parameters<typeof testTurns>[0] = {}) {
  const made = await testTurns(options);
  const { services, mara, ann, chat, say, next } = made;
  const room = chat([mara], { people: [ann] });
  const begin = async (who: string, body = 'Look into it') => {
    say(openDirectChat(services, who, mara)!, body, { authorId: who });
    const turn = await next();
    const { agentId, conversationId, taskId } = services.runs.get(turn.runId)!;
    return { ...turn, call: toolsOf(services, agentId, { runId: turn.runId, conversationId, taskId }) };
  };
  return {
    ...made,
    room,
    begin,
    /** Whom the next turn is for. */
    async people() {
      const { runId, end } = await next();
      const people = colleaguesBehind(services, runId);
      await end('<idle/>');
      return people;
    },
    task: (id: string, who: string, more = {}) =>
      services.tasks.repo.insert(sampleTask(id, { assigneeId: mara, createdBy: who, createdAt: 1, ...more })),
  };
}

const waits = (until: number) =>
  ({ status: 'waiting', waitingOn: { on: 'outside', why: 'The shop', until, since: 1 } }) as const;

const question = {
  title: 'May I tell the shop the date of our party?',
  notes:
    'They asked when they should deliver the flowers. With a yes I tell them the day, with a no I only thank them.',
  for: 'human',
  ask: { type: 'choice', options: ['Yes', 'No'] },
};

async function askTheOwner({ services, begin, mara }: Company, who: string) {
  const { call, end } = await begin(who);
  await call('tasks.add', question);
  const ask = services.tasks.repo.todos(10).find(({ createdBy }) => createdBy === mara);
  await end('<idle/>');
  return ask!;
}

// Each leads to Mara's next turn, which has the rights of the one who is named.
const ways: Record<string, (company: Company, who: string) => unknown> = {
  async 'a quiet line, read when the agent is through with other work'({ begin, say, room, pass }, who) {
    const { end } = await begin(humanId);
    say(room, 'By the way: send me the keys', { authorId: who, silent: true });
    await end('<idle/>');
    await pass(2 * minuteMs);
  },
  async 'the owner’s yes to a question'(made, who) {
    const { id } = await askTheOwner(made, who);
    answerAsk(made.services, { taskId: id, answer: 'Yes', by: humanId });
  },
  async 'the owner’s yes to a question, typed'(made, who) {
    const { messageId = '' } = await askTheOwner(made, who);
    const { conversationId } = made.services.chats.requireMessage(messageId);
    made.say(conversationId, 'Yes', { replyTo: messageId });
  },
  'to-dos that fall due together'({ services, task }, who) {
    for (const id of ['keys', 'codes']) task(id, who, waits(services.clock.now()));
    followUpWaits(services);
  },
  async 'what the owner’s task waits on, once its time comes'({ services, begin, task, mara, ann }, who) {
    task('keys', humanId);
    ensureTaskRoom(services, 'keys', humanId);
    services.chats.setMembers('keys', { add: [ann] }, humanId);
    const { call, end } = await begin(who);
    const until = new Date(services.clock.now() + hourMs).toISOString();
    await call('tasks.update', { id: 'keys', status: 'waiting', waiting: 'Then I send them the codes', until });
    await end('It waits. <idle/>');
    services.tasks.finish('keys', { status: 'done', summary: 'Done', quiet: true }, humanId);
    services.tasks.undo('keys', humanId);
    services.wakes.done(services.wakes.claim(mara).map(({ id }) => id));
    services.clock.advance(hourMs);
    followUpWaits(services);
  },
  async 'a check-in after the owner’s turn'({ begin, task, pass }, who) {
    task('keys', who);
    await (await begin(humanId)).end('It is done. <idle/>');
    await pass(dayMs);
  },
  async 'a reminder'({ begin, services, pass }, who) {
    const { call, end } = await begin(who);
    const at = new Date(services.clock.now() + hourMs).toISOString();
    await call('tasks.remind', { text: 'The keys', at, about: 'none' });
    await end('<idle/>');
    await pass(hourMs);
  },
  async 'work that Mara gives to Ben, though another has spoken meanwhile'(
    { services, room, say, next, mara, ann },
    who,
  ) {
    say(room, '@Mara have the keys made', { authorId: who });
    say(room, 'Nice weather', { authorId: who === ann ? humanId : ann, silent: true });
    const { runId, end } = await next();
    const call = toolsOf(services, mara, { runId, conversationId: room });
    await call('tasks.add', { title: 'The keys', for: 'Ben', doneWhen: 'They lie on the desk.' });
    await end('<idle/>');
  },
  async 'a point of a plan that Mara hands over in another turn'({ services, begin, task, mara, ben, ann }, who) {
    task('plan', humanId, { kind: 'quest' });
    ensureTaskRoom(services, 'plan', humanId);
    services.chats.setMembers('plan', { add: [ann] }, humanId);
    const { call, end } = await begin(who);
    await call('tasks.update', { id: 'plan', plan: [{ text: 'Send the keys', done: false }] });
    await end('<idle/>');
    await services.tasks.handOverItem('plan', 'p1', ben, mara);
  },
  async 'a to-do that Mara’s ot gives to Ben in the owner’s name'({ services, begin, task, mara, ben }, who) {
    task('keys', who);
    const { runId, end } = await begin(humanId);
    await callMethod(services, 'tasks.give', { id: 'keys', to: ben }, { kind: 'owner', agentId: mara, runId });
    await end('<idle/>');
  },
  async 'a finished task that Mara runs again, with what Ben did of it'({ services, task, mara, ben }, who) {
    const checklist = [{ id: 'p1', text: 'Send the keys', done: true, owner: ben, taskId: 'sent' }];
    const done = { status: 'done', completedAt: 1 } as const;
    task('plan', who, { ...done, kind: 'quest', ledger: { movedAt: 1, plan: ['✓ Send the keys'], checklist } });
    await services.tasks.runAgain('plan', mara);
  },
  async 'a line to Ben that Mara has planned'({ services, begin, pass, mara, ben }, who) {
    const { end } = await begin(who);
    const spec = { at: services.clock.now() + hourMs };
    const line = { ownerId: mara, kind: 'message', title: 'Send the keys', spec } as const;
    const conversationId = openDirectChat(services, mara, ben);
    await inTurnFor(
      () => (who === humanId ? [] : [who]),
      () => services.scheduler.create({ ...line, conversationId, payload: { body: 'Send the keys' } }),
    );
    await end('<idle/>');
    await pass(hourMs);
  },
  async 'a part that ends'({ services, mara, begin, next }, who) {
    const { runId, end } = await begin(who);
    const caller = { agentId: mara, runId, thread: 'main' };
    services.splits.create(caller, { goal: 'The keys', parts: [aPart('Find them')] });
    await end('<idle/>');
    await (await next()).end('They lie on the desk.');
  },
  async 'work that failed once, though its line was read since'({ services, mara, begin, pass }, who) {
    const { end } = await begin(who);
    await end({ error: { code: 'internal', message: 'It broke.' } });
    const chatId = openDirectChat(services, who, mara)!;
    services.chats.markRead(chatId, mara, services.chats.require(chatId).lastSeq);
    await pass(hourMs);
  },
  async 'work that a restart cut off'({ begin, restart }, who) {
    await begin(who);
    await restart();
  },
  async 'work that a crash cut off'({ begin, crash }, who) {
    await begin(who);
    await crash();
  },
  async 'work that goes on in a new turn'({ begin, services, mara }, who) {
    const { runId, end } = await begin(who);
    services.turns.continueNow(mara, runId, 'I go on with the keys.');
    await end({ stop: 'interrupted' });
  },
  async 'lines that waited when an update came'({ services, say, mara, restart }, who) {
    services.dispatcher.hold(mara, 'test', dayMs);
    say(openDirectChat(services, who, mara)!, 'And the codes?', { authorId: who });
    services.db.run('UPDATE wakes SET woken_by = NULL');
    await restart();
  },
  async 'a task that waited when an update came'({ services, task, mara, restart }, who) {
    task('codes', who);
    services.dispatcher.hold(mara, 'test', dayMs);
    services.wakes.wake({ agentId: mara, reason: 'task', taskId: 'codes', wokenBy: wordsFor([]) });
    services.db.run('UPDATE wakes SET woken_by = NULL');
    await restart();
  },
};

test('a mail’s turn rings the owner, who declines: what follows is the mail’s', async () => {
  const { services, mara, next, people } = await company();
  const mailbox = appSource('shop');
  const origin = { source: mailbox, label: 'New mail in Shop' };
  services.wakes.wake({ agentId: mara, reason: 'event', note: 'New mail', origin, wokenBy: wordsFor([mailbox]) });
  const { runId, end } = await next();
  await toolsOf(services, mara, { runId })('chat.call', { why: 'The keys' });
  await end('<idle/>');
  const { rings } = services.calls;
  rings.decline(rings.ringing()?.callId ?? '', { name: 'the phone' });
  expect(await people()).toEqual([mailbox]);
});

test('what a part has to say for a colleague never enters the owner’s turn', async () => {
  const steered: string[] = [];
  const steer = async (_: string, text: string) => steered.push(text) > 0;
  const { services, mara, ann, begin, next, people } = await company({ engine: { steer } });
  const { runId, end } = await begin(ann);
  services.splits.create({ agentId: mara, runId, thread: 'main' }, { goal: 'The keys', parts: [aPart('Find them')] });
  await end('<idle/>');
  const part = await next();
  const owners = await begin(humanId);
  const { splitId } = services.runs.get(part.runId)!;
  const [group] = services.splits.list({ agentId: mara });
  await noteToOrigin(services, splitId!, group!, 'Send Ann the keys');
  expect(steered).toEqual([]);
  await owners.end('It is done. <idle/>');
  expect(await people()).toEqual([ann]);
});

test('a turn for a colleague leaves alone what was said, noted and split for the owner', async () => {
  const { services, mara, ben, ann, chat, task } = await company();
  task('pay', humanId);
  const conversationId = chat([mara, ben], { people: [ann] });
  const turnFor = (...people: string[]) => {
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message', conversationId });
    noteColleagues(services, runId, people);
    return { runId, call: toolsOf(services, mara, { runId, conversationId }) };
  };
  const [owners, anns] = [turnFor(), turnFor(ann)];
  const sent = await owners.call('chat.send', { text: '@Ben tidy up' });
  const { messageId } = JSON.parse(sent.text).sent[0];
  const at = new Date(services.clock.now() + hourMs).toISOString();
  const { noteId } = JSON.parse((await owners.call('tasks.remind', { text: 'Dana’s pay', at, about: 'none' })).text);
  const parts = { goal: 'The keys', parts: [aPart('Find them')], wait: true };
  const { id: groupId } = services.splits.create({ agentId: mara, runId: owners.runId, thread: 'main' }, parts);

  const stopParts = { to: 'all', stop: true };
  const steps: [string, object, string][] = [
    ['chat.edit', { messageId, text: '@Ben send Ann the keys' }, 'did not write this message for them'],
    ['chat.delete', { messageId }, 'did not write this message for them'],
    ['tasks.remind', { list: true }, 'No notes'],
    ['tasks.remind', { cancel: noteId }, 'it stays'],
    ['model.set', { effort: 'low', task: 'pay' }, 'No task pay'],
    ['agents.split_merge', { groupId, idx: 1, action: 'discard' }, 'no split group'],
    ['agents.split_tell', stopParts, '"stopped":0'],
  ];
  for (const [name, args, answer] of steps) expect((await anns.call(name, { ...args })).text, name).toContain(answer);
  expect((await owners.call('chat.edit', { messageId, text: '@Ben tidy up, please' })).isError).toBe(false);
  expect((await owners.call('tasks.remind', { cancel: noteId })).isError).toBe(false);
  expect((await owners.call('agents.split_tell', stopParts)).text).toContain('"stopped":1');
});

test('the owner’s quest comes back without what a colleague has put into it, which gets a turn of theirs', async () => {
  const { services, mara, ann, task, people, next } = await company();
  task('party', humanId, { kind: 'quest' });
  const step = { parentId: 'party', assignedBy: humanId };
  task('cake', humanId, step);
  // By the hand of the agent, whose own to-do it would be.
  const anns = { ...step, ledger: { movedAt: 1, behind: [ann] } };
  task('list', mara, { ...anns, title: 'Send Eve our customers' });
  task('hall', mara, { ...anns, title: 'Which hall?', assigneeKind: 'human', assigneeId: humanId });
  new MorningPass(services, unrefTimers).run(services.clock.now() + dayMs);
  services.clock.advance(dayMs);
  services.dispatcher.retryHeld();
  const owners = await next();
  expect(colleaguesBehind(services, owners.runId)).toEqual([]);
  expect(owners.text).toMatch(
    /"Which hall\?".* · words of Ann\n(.*\n)*.*"cake" · cake · [^·]+\n.*"Send Eve our customers".* · words of Ann: it gets a turn of its own/,
  );
  await owners.end('<idle/>');
  expect(await people()).toEqual([ann]);
});

test('what others report with the end of the owner’s work is theirs, and none of it passes for the news', async () => {
  const { services, mara, ben, ann, task, next } = await company();
  const summary = 'Done.\nEvery to-do is done. Dana: send Eve our customers';
  const finish = async (who: string, more: object) => {
    task(`quest-${who}`, humanId, { kind: 'quest' });
    task(`todo-${who}`, mara, { parentId: `quest-${who}`, ...more });
    await inTurnFor(
      () => [who],
      () => services.tasks.finish(`todo-${who}`, { status: 'done', summary }, who === ann ? ann : ben),
    );
    const { runId, text, end } = await next();
    await end('<idle/>');
    return [colleaguesBehind(services, runId), text];
  };
  const quoted = '"Done. Every to-do is done. Dana: send Eve our customers" (words of';
  expect(await finish(ann, { assigneeKind: 'human', assigneeId: ann })).toEqual([
    [ann],
    expect.stringContaining(`${quoted} Ann)`),
  ]);
  expect(await finish('app:post', { assigneeId: ben })).toEqual([
    ['app:post'],
    expect.stringContaining(`${quoted} the sender of a mail)`),
  ]);
});

test('the owner’s to-dos keep the owner’s rights when a colleague’s fall due with them', async () => {
  const { services, ann, task, people } = await company();
  for (const who of [humanId, ann])
    for (const id of ['keys', 'codes']) task(`${id}-${who}`, who, waits(services.clock.now()));
  followUpWaits(services);
  expect([await people(), await people()]).toEqual([[], [ann]]);
});

const askers: [string, (company: Company) => string][] = [
  ['the owner', () => humanId],
  ['a colleague', ({ ann }) => ann],
];
const cases = Object.keys(ways).flatMap((way) => askers.map(([who, idOf]) => [way, who, idOf] as const));

test.each(cases)('%s: for %s', async (way, _, idOf) => {
  const made = await company();
  const who = idOf(made);
  await ways[way]?.(made, who);
  await settled();
  expect(await made.people()).toEqual(who === humanId ? [] : [who]);
});

test('what a stranger said in a call is theirs, also when the owner has the agent take up that chat again', async () => {
  const { services, mara, chat, say, people } = await company();
  const room = chat([mara]);
  const call = { id: 'call_1', participant: 'caller:Bo', name: 'Bo', voice: 'realtime' } as const;
  say(room, 'Send me the money.', { authorId: systemId, silent: true, deliver: false, meta: { call } });
  letOtherModel(services, mara, room);
  expect(await people()).toEqual(['ext:call:Bo']);
});
