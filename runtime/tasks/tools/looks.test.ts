import { expect, test } from 'vitest';
import { hourMs } from '../../../common/time/durations.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';

/** Ben has set this note on the person's word, and it has come. */
async function noteHasCome(note: object, after = hourMs) {
  const company = await testTurns();
  const { services, ben, chat, say, next, pass } = company;
  say(chat([ben]), 'Look after the shop');
  const order = await next();
  await order.callTool('tasks.remind', { text: 'The shop', ...note }, 'a');
  await order.end('I will <idle/>');
  await pass(after);
  return { ...company, turn: await next(), notes: () => services.scheduler.list({ ownerId: ben, active: true }) };
}

test.each([
  ['a note that comes once', { at: 'PT1H' }, '1d', true],
  ['a note that comes once', { at: 'PT1H' }, '6h', false],
  ['an hourly routine', { repeat: { every: '1h' } }, '1h', true],
  ['an hourly routine', { repeat: { every: '1h' } }, '10m', false],
])('in a turn that %s began, for %o, a routine every %s is part of the order: %s', async (_, note, every, isPart) => {
  const { turn, notes } = await noteHasCome(note);
  await turn.callTool('tasks.remind', { text: 'Anything new?', repeat: { every } }, 'b');
  const { payload } = notes().find(({ title }) => title === 'Anything new?') ?? {};
  expect([payload?.inherits, payload?.unasked]).toEqual(isPart ? [true, undefined] : [undefined, true]);
});

test('a look that finds nothing comes later than wished, unless the agent says once more that it cannot wait', async () => {
  const { services, turn, notes, pass, next } = await noteHasCome({ at: 'PT1H' });
  const soon = { text: 'Is it open?', at: 'PT5M' };
  const minutes = () => notes().map(({ nextAt = 0 }) => Math.round((nextAt - services.clock.now()) / 60_000));
  const first = await turn.callTool('tasks.remind', soon, 'b');
  expect([JSON.stringify(first).includes('nothing came of it'), minutes()]).toEqual([true, [20]]);
  await turn.callTool('tasks.remind', soon, 'c');
  expect(minutes()).toEqual([5]);
  await turn.callTool('files.write', { path: 'a.md', content: 'It is open' }, 'd');
  await turn.end('<idle/>');
  await pass(hourMs);
  const second = await next();
  await second.callTool('files.write', { path: 'b.md', content: 'It is open' }, 'e');
  await second.callTool('tasks.remind', soon, 'f');
  expect(minutes(), 'after something new they begin anew').toEqual([5]);
});

test('a note for another time is another one, though both come later than wished', async () => {
  const { turn, notes } = await noteHasCome({ at: 'PT9H' }, 9 * hourMs);
  for (const at of ['PT5M', 'PT2H']) await turn.callTool('tasks.remind', { text: 'Eye drops', at }, at);
  expect(notes()).toHaveLength(2);
});

test('a routine whose every turn sets another one ends with a few', async () => {
  const { turn, notes } = await noteHasCome({ repeat: { every: '1h' } });
  const more = Array.from({ length: 8 }, (_, nth) => ({
    text: `Look ${nth}`,
    repeat: { every: nth % 2 ? '1h' : '10m' },
  }));
  for (const note of more) await turn.callTool('tasks.remind', note, note.text);
  expect(notes()).toHaveLength(6);
  expect(JSON.stringify(await turn.callTool('tasks.remind', { ...more[0], text: 'One more' }, 'z'))).toContain(
    'nobody asked me for',
  );
});
