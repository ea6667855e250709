import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { ownSource } from '../words/said-by.ts';
import { finishForgettingNotes, forgetEverywhere } from './forget-everywhere.ts';

const gift = {
  scope: 'global',
  title: 'Gift',
  source: { kind: 'user', ref: ownSource(humanId, []), trusted: true },
  createdBy: humanId,
  toldAtHome: false,
} as const;

test('a turn that begins while a note is being forgotten knows nothing of it', async () => {
  const { services, chat, say, attempts, next, ben } = await testTurns();
  const { knowledge, db, clock } = services;
  const room = chat([ben]);
  const words = 'The gift for Ann is a red bicycle with a basket';
  // What Ben did before takes a while to look through.
  db.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000)
     INSERT INTO context_items (agent_id, conversation_id, item_id, kind, "order", created_at, state, applied, ref)
     SELECT :ben, 'main', 't' || i, 'tool', i, :now, 'hidden', 'hidden', 'msg:gone' FROM n`,
    { ben, now: clock.now() },
  );
  say(room, words);
  await (await next()).end('Nice.');
  const { id } = knowledge.save({ ...gift, body: words });

  let isForgotten = false;
  const forgetting = forgetEverywhere(services, id, humanId).then(() => (isForgotten = true));
  await expect.poll(() => knowledge.exists(id)).toBe(false);
  say(room, 'What do you know?');
  await expect.poll(() => attempts.length, { interval: 1, timeout: 20_000 }).toBe(1);
  expect(isForgotten).toBe(true);
  const { history, input, system } = await next();
  expect(JSON.stringify([history, input])).toContain('What do you know?');
  expect(JSON.stringify([history, input, system])).not.toContain('bicycle');
  await forgetting;
});

test('nobody is told that a note is forgotten while agents still know it, and the next start clears that', async () => {
  const { services, chat, say, next, ben } = await testTurns();
  const { knowledge, ledger, subconscious } = services;
  const words = 'The gift for Ann is a red bicycle with a basket';
  say(chat([ben]), words);
  await (await next()).end('Nice.');
  const { id } = knowledge.save({ ...gift, body: words });
  const known = () => JSON.stringify(ledger.items(ben, 'main')).includes('bicycle');

  vi.spyOn(subconscious, 'forget').mockImplementationOnce(() => {
    throw new Error('The disk is full.');
  });
  await expect(forgetEverywhere(services, id, humanId)).rejects.toThrow('agents may still know its words');
  expect(known()).toBe(true);
  finishForgettingNotes(services);
  await ledger.forgotten();
  expect(known()).toBe(false);
});
