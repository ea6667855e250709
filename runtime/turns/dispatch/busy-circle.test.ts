import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { type Origin, scheduleSource } from '../../../common/origin.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { journalFile } from '../../org/delivery/brakes/journal-file.test-support.ts';
import { ownersWords } from '../../visibility/whose-words.ts';

/**
 * Ben gives Ida a task, she drops it and tells him so, for as long as anybody starts a turn. That is seventy whole turns:
 * seconds of work, and many more on a busy machine.
 */
async function circle() {
  const company = await testTurns();
  const { services, attempts, pass, ben, ida, heard } = company;
  const direct = openDirectChat(services, ben, ida);
  const notices = heard('notify');
  const play = async (most = 100) => {
    let turns = 0;
    for (; attempts.length > 0 && turns < most; turns++) {
      const turn = await company.next();
      const [task] = services.tasks.repo.openFor(ida);
      const isIda = turn.agentId === ida;
      if (!isIda)
        await turn.callTool('tasks.add', { title: `Ball ${turns}`, for: ida, doneWhen: 'x', quest: 'none' }, 'a');
      else if (task) {
        const drop = { id: task.id, status: 'dropped', result: 'Not mine', quiet: true };
        await turn.callTool('tasks.update', drop, 'd');
      }
      services.clock.advance(minuteMs / 4);
      await turn.end(isIda ? `<chat to="${direct}">Not mine</chat>` : '<idle/>');
      await pass(0);
    }
    return turns;
  };
  const bens = company.chat([ben]);
  company.say(bens, 'Start');
  await pass(0);
  return { ...company, play, notices, bens };
}

test('agents that only keep each other busy rest after a while, until the person writes', async () => {
  const { play, notices, say, bens, pass } = await circle();
  expect(await play()).toBeLessThan(70);
  expect(notices.filter(({ title }) => title.endsWith(' takes a rest'))).toHaveLength(1);
  await pass(hourMs);
  expect(await play()).toBe(0);
  say(bens, 'Go on');
  await pass(0);
  expect(await play(5)).toBe(5);
}, 90_000);

test('what a person orders through a manager reaches an agent that rests', async () => {
  const { play, attempts, pass, say, chat, mara, ida, next } = await circle();
  await play();
  say(chat([mara]), 'Let Ida water the plants');
  await pass(0);
  const turn = await next();
  const plants = { title: 'Water the plants', for: ida, doneWhen: 'They are wet', quest: 'none' };
  await turn.callTool('tasks.add', plants, 'a');
  await turn.end('<idle/>');
  await pass(0);
  expect(attempts.map(({ agentId }) => agentId)).toContain(ida);
}, 90_000);

/** Ben has had thirty turns that colleagues, or `origin`, woke him for, and is woken once more. */
async function thirtyTurns(
  company: Awaited<ReturnType<typeof testTurns>>,
  work?: (runId: string, nth: number) => void,
  origin?: Origin,
) {
  const { services, ben: agentId, pass } = company;
  for (let nth = 0; nth < 30; nth++) {
    services.clock.advance(minuteMs);
    const { id } = services.runs.start({ agentId, trigger: 'message', origin });
    work?.(id, nth);
    services.runs.end(id, { status: 'done' });
  }
  services.wakes.wake({ agentId, reason: 'message', wokenBy: ownersWords, note: 'Ping' });
  await pass(0);
}

test('the first rest ends after three hours, the second when the person writes, and they are told once', async () => {
  const company = await testTurns();
  const { ben, chat, say, pass, next, attempts, heard } = company;
  const notices = heard('notify');
  const bens = chat([ben]);
  await thirtyTurns(company);
  expect(attempts).toHaveLength(0);
  await pass(3 * hourMs);
  await (await next()).end('<idle/>');
  await thirtyTurns(company);
  for (let days = 0; days < 5; days++) await pass(24 * hourMs);
  expect(attempts).toHaveLength(0);
  expect(notices.filter(({ title }) => title.endsWith(' takes a rest'))).toHaveLength(1);
  say(bens, 'Go on');
  await pass(0);
  expect(attempts).toHaveLength(1);
});

test('an agent that makes a new file now and then goes on, and one that rewrites a file each time rests', async () => {
  const company = await testTurns();
  const { services, next, attempts } = company;
  await thirtyTurns(company, (runId, nth) => nth % 20 === 0 && journalFile(services, runId));
  await (await next()).end('<idle/>');
  const rewrite = (runId: string) => journalFile(services, runId, 'a.md');
  await thirtyTurns(company, rewrite);
  await (await next()).end('<idle/>');
  await thirtyTurns(company, rewrite);
  expect(attempts).toHaveLength(0);
});

test.each([
  ['that a person has ordered never rests', 'message', 1],
  ['that an agent thought of by itself rests like its other doings', 'schedule', 0],
] as const)('a routine %s', async (_, reason, turns) => {
  const company = await testTurns();
  const { services, ben, next, pass, attempts } = company;
  services.wakes.wake({ wokenBy: ownersWords, agentId: ben, reason, note: 'Look after the shop' });
  await pass(0);
  const turn = await next();
  await turn.callTool('tasks.remind', { text: 'Anything new?', repeat: { every: '1m' }, about: 'none' }, 'r');
  await turn.end('<idle/>');
  const [routine] = services.scheduler.list({ ownerId: ben });
  await thirtyTurns(company, undefined, { source: scheduleSource(routine!.id), label: 'Reminder' });
  await pass(minuteMs);
  expect(attempts).toHaveLength(turns);
});

test("what was put off goes on for the whole team once the person writes, and a customer's event never waits", async () => {
  const { play, services, attempts, pass, say, chat, ben, ida, next } = await circle();
  await play();
  for (const agentId of [ben, ida]) {
    services.wakes.wake({
      wokenBy: ownersWords,
      agentId,
      reason: 'task',
      note: 'A task was given to me.',
      coalesceKey: 'later',
    });
  }
  await pass(0);
  expect(attempts).toHaveLength(0);
  services.wakes.wake({ wokenBy: ownersWords, agentId: ida, reason: 'event', note: 'A customer wrote.' });
  await pass(0);
  const event = await next();
  expect(event.text).toContain('A customer wrote.');
  await event.end('<idle/>');
  expect(attempts).toHaveLength(0);

  say(chat([ben]), 'Go on');
  await pass(0);
  expect(new Set(attempts.map(({ agentId }) => agentId))).toEqual(new Set([ben, ida]));
}, 90_000);

test.each([
  ['works off', { status: 'done', result: 'Hallo' }],
  ['only notes something on', { notes: 'Hallo' }],
])('an agent that %s many short tasks of the person does not rest', async (_, change) => {
  const { services, ben, pass, next, attempts } = await testTurns();
  const tasks = Array.from(
    { length: 45 },
    (_, n) => services.tasks.create({ title: `Translate ${n}`, createdBy: humanId, assigneeId: ben }).id,
  );
  const begun = new Set<string>();
  for (await pass(minuteMs); attempts.length > 0 && begun.size < tasks.length; await pass(minuteMs)) {
    const { taskId = '' } = services.runs.listTopLevel(ben, 1)[0]!;
    begun.add(taskId);
    const turn = await next();
    await turn.callTool('tasks.update', { id: taskId, ...change }, 'd');
    await turn.end('<idle/>');
  }
  expect(begun.size).toBe(tasks.length);
});

test('a manager whose managers have people at work does not rest', async () => {
  const { services, mara, ben, theo, chat, say, attempts, pass, next } = await testTurns();
  say(chat([mara]), 'Start');
  await pass(0);
  await (await next()).end('<idle/>');
  services.clock.advance(minuteMs);
  const sites = await services.tasks.createTo({ title: 'Site', createdBy: mara }, ben);
  const page = await services.tasks.createTo({ title: 'Page', createdBy: ben, parentId: sites.id }, theo);
  const works = services.runs.start({ agentId: theo, trigger: 'task', taskId: page.id });
  let turns = 0;
  for (; turns < 40; turns++) {
    services.clock.advance(minuteMs);
    journalFile(services, works.id);
    services.wakes.wake({
      wokenBy: ownersWords,
      agentId: mara,
      reason: 'child',
      taskId: sites.id,
      note: `Step ${turns}`,
    });
    await pass(0);
    const own = attempts.findIndex(({ agentId }) => agentId === mara);
    if (own < 0) break;
    await attempts.splice(own, 1)[0]!.end('<idle/>');
  }
  expect(turns).toBe(40);
});
