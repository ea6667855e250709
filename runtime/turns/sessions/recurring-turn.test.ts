import { expect, test } from 'vitest';
import { dayMs, minuteMs, weekMs } from '../../../common/time/durations.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import type { EngineRequest } from '../../engines/contract/engine-request.ts';

/** Ben was asked for weekly work and has talked about much else since, on an engine that keeps nothing. */
async function longTalk(more: object = {}, wish = 'Invoices each week, please') {
  const company = await testTurns({ engine: { caps: { dynamicTools: true } } });
  const { services, ben, say, next } = company;
  const room = company.chat([ben]);
  const ask = async (line: string) => {
    services.clock.advance(1000);
    say(room, line);
    return next();
  };
  const order = await ask(wish);
  const work = {
    ownerId: ben,
    kind: 'reminder',
    title: 'Look through the invoices',
    spec: { everyMs: weekMs },
  } as const;
  services.scheduler.create({ ...work, conversationId: room, ...more });
  await order.end('Each week, then <idle/>');
  for (let count = 1; count <= 12; count++) {
    const turn = await ask(`Question ${count}`);
    await turn.end(`Answer ${count}: ${'so it is '.repeat(200)}<idle/>`);
  }
  return { ...company, room, ask };
}

function read({ history, input }: EngineRequest): string {
  return JSON.stringify([history, input]);
}

test('weekly work is shown its last time and what was said since, and the chat goes on with the whole record', async () => {
  const { ask, next, pass } = await longTalk();
  const before = await ask('Bye');
  await before.end('Bye <idle/>');
  await pass(weekMs);
  const first = await next();
  expect(read(first)).toMatch(/folded away.*Invoices each week.*Answer 1:.*Answer 12:.*Bye.*Look through/s);
  expect(read(first)).not.toContain('Answer 6:');
  expect(first.system.volatile).toContain('## My calendar');
  await first.end('Two are overdue <idle/>');

  const answer = await ask('Which is older?');
  expect(answer.history?.slice(0, before.history?.length)).toEqual(before.history);
  expect(read(answer)).toMatch(/Answer 6:.*Look through.*Two are overdue.*Which is older/s);
  await answer.end('Number 17 <idle/>');

  await pass(weekMs);
  const second = read(await next());
  expect(second).toMatch(/Look through.*Two are overdue.*Which is older.*Number 17.*Look through/s);
  expect(second).not.toContain('Answer 6:');
});

test('weekly work keeps to what the person said of it as they ordered it, and later', async () => {
  const { ask, next, pass } = await longTalk();
  for (let week = 1; week <= 4; week++) {
    await pass(weekMs);
    const turn = await next();
    expect(read(turn)).toMatch(
      week > 2 ? /Invoices each week, please.*Never remind Kern.*Look through/s : /Invoices each/,
    );
    expect(read(turn)).not.toContain('Answer 6:');
    await turn.end(`Week ${week} is done <idle/>`);
    if (week === 2) await (await ask('Never remind Kern')).end('I leave him to you <idle/>');
  }
});

test('of a long order, weekly work is shown the beginning, and how to read on', async () => {
  const { next, pass } = await longTalk(
    {},
    `Invoices each week, but never remind Kern. ${'Customer 4711. '.repeat(3000)}`,
  );
  for (let week = 1; week <= 3; week++) {
    await pass(weekMs);
    const turn = await next();
    expect(read(turn)).toMatch(/never remind Kern/);
    if (week > 1) expect(read(turn).length).toBeLessThan(30_000);
    await turn.end(`Week ${week} is done <idle/>`);
  }
});

test('a line that the person has planned for each week is shown as little', async () => {
  const { next, pass } = await longTalk({ ownerId: 'human', kind: 'message' });
  await pass(weekMs);
  const text = read(await next());
  expect(text).toMatch(/Answer 12:.*Look through/s);
  expect(text).not.toContain('Answer 6:');
});

test('on a task, it is shown all once work went on in between', async () => {
  const { services, ben, next, pass } = await longTalk({ spec: { at: 0 }, active: false });
  const { id: taskId } = services.tasks.create({ title: 'Invoices', assigneeId: ben, createdBy: 'human' });
  const spec = { everyMs: weekMs };
  services.scheduler.create({ ownerId: ben, kind: 'reminder', title: 'Look through them', spec, taskId });
  await pass(1);
  await (await next()).end('Begun <idle/>');
  for (const isShown of [true, false]) {
    await pass(weekMs);
    const turn = await next();
    expect(read(turn)).toMatch(/Look through them"/);
    expect(read(turn).includes('Answer 6:')).toBe(isShown);
    await turn.end('None is overdue <idle/>');
  }
});

test.each([
  ['comes once', { spec: { at: Date.parse('2026-03-30') } }, 4 * weekMs],
  ['comes minutes after the talk', { spec: { everyMs: 5 * minuteMs } }, 5 * minuteMs],
  ['comes with a word of the person', {}, weekMs, 'And order 6?'],
])('a note is shown all when it %s', async (_, schedule, afterMs, word?: string) => {
  const { services, room, say, pass, next } = await longTalk(schedule);
  services.clock.advance(afterMs);
  if (word) say(room, word);
  await pass(0);
  expect(read(await next())).toContain('Answer 6:');
});

test('a note that the agent sets anew at each look is shown the last one', async () => {
  const { ask, next, pass } = await longTalk({ spec: { at: 0 }, active: false });
  const look = { text: 'Has the parcel come?', at: 'PT1H' };
  const order = await ask('Tell me when the parcel has come');
  await order.callTool('tasks.remind', look, 'a');
  await order.end('I will <idle/>');
  const seen: string[] = [];
  while (seen.length < 5) {
    await pass(dayMs);
    const turn = await next();
    seen.push(read(turn));
    await turn.callTool('tasks.remind', look, 'a');
    await turn.end(`Look ${seen.length}: not yet <idle/>`);
  }
  expect(seen[0]).toMatch(/Answer 6:.*Tell me when/s);
  expect(seen[4]).toMatch(/Tell me when the parcel has come.*Look 4:/s);
  expect(seen[4]).not.toMatch(/Answer 6:|Look 2:/);
});
