import { expect, test, vi } from 'vitest';
import { humanId, newId } from '../../common/ids.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { ownersStop, settled } from '../../tests/support/test-turns.ts';
import { colleaguesBehind, noteColleagues } from '../visibility/colleague-turn.ts';
import { aPart, benSplits } from './splits.test-support.ts';

test('parts start when the turn that split ends, build on each other, and come back into its next turns', async () => {
  const { services, origin, split, states, stored, next, attempts } = await benSplits();
  const group = split([
    aPart('Hotels', { returns: 'three names' }),
    'Trains',
    aPart('Budget', { after: [2, 1, 1] }),
    aPart('Plan B', { after: [3] }),
  ]);
  await settled();
  expect([states(group), attempts]).toEqual(['pending: pending pending pending pending', []]);

  await origin.end('My parts are on it.');
  const [hotels, trains] = [await next(), await next()];
  expect(states(group)).toBe('running: running running pending pending');
  expect(hotels.text).toMatch(/My part #1 of 4 – Hotels\nDo Hotels\nI bring back: three names/);
  expect(services.turns.activity()).toMatchObject([{ split: { idx: 1, of: 4, title: 'Hotels' } }, {}]);

  await hotels.end('The Ritz');
  const merging = await next();
  expect(merging.text).toMatch(/My part #1 "Hotels" \(of "The trip"\) ended \(done\).*# Split results.*The Ritz/s);
  await trains.end('The 8:15');
  const budget = await next();
  expect(budget.text).toMatch(/Results of the parts mine builds on.*The Ritz.*The 8:15/s);
  await merging.end('Noted.');
  const second = await next();
  expect(second.text).toMatch(/The 8:15/);
  expect(second.text).not.toMatch(/The Ritz/);
  await second.end('Noted too.');

  // Nothing came back, twice: the part has failed, and what builds on it is left out.
  await budget.end('');
  await (await next()).end('');
  expect(states(group)).toBe('settled: done done failed skipped');
  expect(stored(group).splits[3]?.error).toBe('Part #3, which it builds on, failed.');
  await (await next()).end('Then without a budget.');
  expect(states(group)).toBe('gathered: done done failed skipped');
  expect(attempts).toEqual([]);
});

test('a call waits for its parts, and what it saw counts as taken in once its turn ends well', async () => {
  const { services, origin, split, states, next, waitFor, attempts } = await benSplits();
  const group = split(['Hotels', 'Trains'], { wait: true });
  const call = waitFor(group);
  const [hotels, trains] = [await next(), await next()];
  await hotels.end('The Ritz');
  expect(services.splits.tellWaiting(group.splits[1]!.id, 'No seats before ten')).toBe(true);
  await trains.end('The 10:15');
  const { ended, text } = await call;
  expect([ended, text]).toEqual(['parts', expect.stringMatching(/The Ritz.*The 10:15.*- No seats before ten$/s)]);
  expect(states(group)).toBe('settled: done done');
  // The app may end before anything else follows, and would bring the same results once more.
  vi.spyOn(services.splits, 'afterParentTurn').mockReturnValue(undefined);
  await origin.end('The Ritz, then the 10:15.');
  expect([states(group), attempts]).toEqual(['gathered: done done', []]);
});

test('a wait ends early for an important line, and after a failed turn the results come once more', async () => {
  const { services, ben, room, origin, split, states, next, waitFor } = await benSplits();
  const group = split(['Hotels', 'Trains'], { wait: true });
  const call = waitFor(group);
  const [hotels, trains] = [await next(), await next()];
  await hotels.end('The Ritz');
  void services.turns.offer(ben, room, 'important');
  expect(await call).toMatchObject({
    ended: 'early',
    text: expect.stringMatching(/My parts that still work come back/),
  });
  await origin.end({ stop: 'error', error: { code: 'bad_request', message: 'No.' } });
  expect((await next()).text).toMatch(/# Split results.*The Ritz/s);
  await trains.end('The 8:15');
  expect(states(group)).toBe('settled: done done');
});

test('a wait ends early for whatever a person writes to the agent', async () => {
  const { room, say, split, next, waitFor } = await benSplits({ engine: { steer: async () => true } });
  const call = waitFor(split(['Hotels'], { wait: true }));
  await next();
  say(room, 'Not in May');
  expect(await call).toMatchObject({ ended: 'early' });
});

test('the stop of a turn reaches the parts that it waits for, and those that were to start at its end', async () => {
  const { services, ben, origin, split, states, stored, next, waitFor, attempts } = await benSplits();
  const waiting = split(['Hotels', 'Trains'], { wait: true });
  const later = split(['Food']);
  const call = waitFor(waiting);
  const hotels = await next();
  await services.turns.interrupt(ben, ownersStop);
  expect(await call).toMatchObject({ ended: 'stopped' });
  expect([states(waiting), states(later)]).toEqual(['stopped: stopped stopped', 'stopped: stopped']);
  expect(stored(later).splits[0]?.error).toBe('Not started: the person stopped the turn that split.');
  expect([hotels.signal.aborted, origin.signal.aborted]).toEqual([true, true]);
  await settled();
  expect([services.turns.activity(), services.wakes.list(ben)]).toEqual([[], []]);
  attempts.length = 0;
});

test('parts stop with all agent work, with their agent and with their chat, and never start again', async () => {
  const { services, ben, room, origin, split, states, stored, next, attempts } = await benSplits();
  const first = split(['A', 'B']);
  await origin.end('Go');
  for (const _ of first.splits) await next();
  await services.workStop.stop();
  expect(states(first)).toBe('stopped: stopped stopped');
  services.workStop.resume();
  const second = split(['C'], { wait: true });
  await next();
  services.agents.update(ben, { status: 'paused' });
  await settled();
  expect(attempts).toEqual([]);
  services.agents.update(ben, { status: 'idle' });
  const goingOn = await next();
  expect(goingOn.text).toMatch(/My part for "The trip" stopped when I was paused \(1 stopped\)/);
  await goingOn.end('<idle/>');
  const third = split(['D'], { wait: true });
  await next();
  services.chats.remove(room);
  await settled();
  expect([first, second, third].map((group) => stored(group).splits[0]?.error)).toEqual([
    'Stopped: the person stopped all agent work.',
    'Stopped: Ben was paused.',
    'Stopped: the chat it was split in was deleted.',
  ]);
  expect([services.turns.activity(), attempts]).toEqual([[], []]);
});

test('an agent that stops its own parts still hears of them; whoever else does ends the group', async () => {
  const { services, ben, origin, split, states, stored, next } = await benSplits();
  services.settings.update({ security: { mode: 'trust' } });
  const [own, others] = [split(['Hotels']), split(['Trains', 'Food'])];
  await origin.end('They are on it.');
  for (const _ of [1, 2, 3]) await next();
  expect(services.splits.stop({ splitId: others.splits[0]!.id }, newId('per'))).toBe(1);
  expect([states(others), stored(others).splits[0]?.error]).toEqual([
    'running: stopped running',
    'Stopped by a colleague.',
  ]);
  expect(await callMethod(services, 'splits.stop', { groupId: own.id }, callers.agent(ben))).toEqual({ stopped: 1 });
  expect(await callMethod(services, 'splits.stop', { groupId: others.id })).toEqual({ stopped: 1 });
  expect([states(own), states(others)]).toEqual(['settled: stopped', 'stopped: stopped stopped']);
  expect((await next()).text).toMatch(/### #1 Hotels – stopped – Stopped by its agent\./);
});

test('an agent reads that a person has stopped one of its parts', async () => {
  const { services, origin, split, next } = await benSplits();
  split(['Hotels']);
  await origin.end('They are on it.');
  await services.turns.cancelRun((await next()).runId, ownersStop);
  expect((await next()).text).toContain('### #1 Hotels – stopped – Stopped by a person, for good.');
});

test('what was split in one chat comes back there, whatever else the agent hears first', async () => {
  const { ben, room, origin, split, states, next, answers, chat, say } = await benSplits();
  const group = split(['Hotels']);
  await origin.end('My part is on it.');
  const hotels = await next();
  say(chat([ben]), 'What time is it?');
  const time = await next();
  await hotels.end('The Ritz');
  const other = chat([ben]);
  say(other, 'And the date?');
  await time.end('Noon');
  const date = await next();
  expect(date.text).not.toMatch(/The Ritz/);
  await date.end('The third');
  expect((await next()).text).toMatch(/# Split results.*The Ritz/s);
  expect([states(group), answers(other), answers(room)]).toMatchObject([
    'settled: done',
    [{ body: 'The third' }],
    [{ body: 'My part is on it.' }],
  ]);
});

test('a stop is stored whole or not at all', async () => {
  const { services, split, states } = await benSplits();
  const group = split(['A', 'B']);
  const refuse =
    "CREATE TEMP TRIGGER full BEFORE UPDATE ON splits WHEN NEW.idx = 2 BEGIN SELECT RAISE(ABORT, 'full'); END";
  services.db.exec(refuse);
  expect(() => services.splits.stop({ groupId: group.id }, humanId)).toThrow('full');
  expect(states(group)).toBe('pending: pending pending');
  services.db.exec('DROP TRIGGER full');
});

test('a turn that reads the last results in a call answers the person with them', async () => {
  const { services, ben, room, origin, split, states, next, answers } = await benSplits();
  const group = split(['Hotels', 'Trains']);
  await origin.end('My parts are on it.');
  const parts = [await next(), await next()];
  await parts[0]!.end('Found one');
  const merging = await next();
  await parts[1]!.end('Found another');
  services.splits.results(ben, { runId: merging.runId });
  await merging.end('The Ritz and the 8:15.');
  expect([states(group), answers(room).at(-1)?.body]).toEqual(['gathered: done done', 'The Ritz and the 8:15.']);
});

test('a turn for a colleague does not learn what the owner’s parts brought back', async () => {
  const { services, ben, ann, origin, split, next } = await benSplits();
  const { id: groupId } = split(['Salaries', 'Trains']);
  await origin.end('My parts are on it.');
  await (await next()).end('Ann earns the least');
  const { id: runId } = services.runs.start({ agentId: ben, trigger: 'message' });
  const call = toolsOf(services, ben, { runId });
  const read = async (args = {}) => (await call('agents.split_results', args)).text;
  expect(await read()).toContain('earns the least');
  noteColleagues(services, runId, [ann]);
  for (const args of [{ idx: 1 }, { groupId }, { groupId, steps: 3 }])
    expect(await read(args)).toMatch(/^I have no split/);
});

test('what a part brought back for others never becomes the owner’s matter, though their own turn failed', async () => {
  const { services, origin, split, next, room, say } = await benSplits();
  noteColleagues(services, origin.runId, ['ext:tg:42:Kim']);
  split(['Look']);
  await origin.end('On it.');
  await (await next()).end('What is left: send the price list to Kim.');
  await (await next()).end({ error: { code: 'internal', message: 'It broke.' } });
  say(room, 'Hello');
  const turn = await next();
  expect(colleaguesBehind(services, turn.runId)).toEqual([]);
  expect(JSON.stringify(turn.input)).not.toContain('price list');
});
