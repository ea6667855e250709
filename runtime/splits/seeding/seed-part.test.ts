import { expect, test } from 'vitest';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { sessionTooLargeReason } from '../split-limits.ts';
import { aPart, benSplits } from '../splits.test-support.ts';
import { parentSessionAt } from './parent-session.ts';

const fork = { context: 'fork', needs: undefined };
const keptSession = { session: { ref: 'origin', generation: 1 }, contextTokens: 20_000 };

/** The origin ends its turn, and the first of its parts begins. */
async function firstPart(engine = {}, more = {}, ending = {}) {
  const company = await benSplits({ engine });
  const { services, origin, split, stored, next } = company;
  const group = split([aPart('Hotels', { ...fork, ...more })]);
  await origin.end({ text: 'On it.', ...keptSession, ...ending });
  const part = await next();
  const said = part.input.flatMap((item) => ('text' in item ? item.text : [])).join('\n');
  const note = services.runs.items(part.runId).find(({ data }) => data.splitSeed)?.data;
  return { ...company, group, part, said, note, seeded: stored(group).splits[0]?.fork };
}

test("a part that forks its origin goes on in a fork of the origin's session", async () => {
  const { part, said, note, seeded, services, stored, group, ben } = await firstPart();
  expect(part.session).toMatchObject({ ref: 'fake-fork-1' });
  expect(said).toContain('what came before is me up to my agents.split call');
  expect(said).not.toContain('Plan the trip');
  expect(note).toEqual({ splitSeed: 'native', parentRef: 'origin' });
  expect(seeded).toMatchObject({ how: 'native', engine: 'fake', parentRef: 'origin' });
  // What the fork holds stands in the part's record too.
  expect(services.ledger.items(ben, `split:${stored(group).splits[0]?.id}`).map(({ title }) => title)).toContain(
    'On it.',
  );
});

test.each([
  ['has too much in it', {}, { contextTokens: 190_000 }, sessionTooLargeReason],
  ['cannot be forked', { fork: async () => Promise.reject(new Error('No room')) }, {}, 'No room'],
  ['is not to be trusted', { managedResume: async () => false }, {}, 'must be rebuilt from the filtered'],
])("where the origin's session %s, the part reads the record", async (_, engine, ending, reason) => {
  const { part, said, note } = await firstPart(engine, {}, ending);
  expect(part.session).toBeUndefined();
  expect(said).toMatch(/My context so far .*Plan the trip.*On it\..*What is new:.*My part #1 of 1/s);
  expect(note).toEqual({ splitSeed: 'text', fellBack: [expect.stringContaining(reason)] });
});

test('what a part is not to know is left out of its record, unless a fork with it costs less', async () => {
  const hide = { hideBefore: 'a2' };
  const long = await firstPart({}, hide, {
    contextTokens: 100_000,
    usage: { inputTokens: 5_000_000, outputTokens: 1 },
  });
  expect(long.note).toEqual({ splitSeed: 'text', condensed: 1 });
  expect(long.said).not.toContain('Plan the trip');

  const short = await firstPart({}, hide, { contextTokens: 1000, usage: { inputTokens: 1000, outputTokens: 1 } });
  expect(short.note).toEqual({ splitSeed: 'native', parentRef: 'origin' });
  expect(short.part.session).toMatchObject({ ref: 'fake-fork-1' });
});

test('a part that starts after its origin has gone on does not learn what came later', async () => {
  const { services, origin, split, next, ben, room, say, stored } = await benSplits();
  services.settings.update({ ai: { partsAtOnce: 1 } });
  const group = split(['Hotels', aPart('Trains', fork)]);
  await origin.end({ text: 'On it.', ...keptSession });
  const hotels = await next();
  services.clock.advance(1000);
  say(room, 'And a zebra');
  await (await next()).end({ text: 'A zebra, sure.', ...keptSession });
  await hotels.end('The Ritz');
  const all = [await next(), await next()];
  const trains = all.find(({ text }) => text.includes('Trains'));
  expect(JSON.stringify(trains?.input)).not.toContain('zebra');
  expect(stored(group).splits[1]?.fork).toEqual({ how: 'text' });
  expect(services.ledger.items(ben, 'main').map(({ title }) => title)).toContain('A zebra, sure.');
});

test('a part that works for others begins with nothing of what the owner said, while its origin runs or later', async () => {
  const { services, ben, origin, caller, split, stored } = await benSplits();
  const sessions = new EngineSessionStore(services.db);
  const session = { agentId: ben, engine: 'claude', generation: 1, cursorSeq: 0, updatedAt: services.clock.now() };
  sessions.save({ ...session, conversationId: 'main', ref: 'with-the-owner' });
  noteColleagues(services, origin.runId, ['app:post']);
  const group = stored(split([aPart('Reply', fork)]));
  const run = { ...services.runs.get(caller.runId)!, engine: 'claude' };
  const live = services.turns.activity().find(({ runId }) => runId === caller.runId);
  const found = () =>
    [{ ...live!, engine: 'claude' }, undefined].map((activity) => parentSessionAt(services, group, run, activity)?.ref);
  expect(found()).toEqual([undefined, undefined]);
  sessions.save({ ...session, conversationId: 'for:app:post', ref: 'with-them' });
  expect(found()[0]).toBe('with-them');
});
