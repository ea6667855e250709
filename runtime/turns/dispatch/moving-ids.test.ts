import { expect, test } from 'vitest';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import type { Services } from '../../services.ts';
import { benSplits } from '../../splits/splits.test-support.ts';

const office = { n: 1, user: 1, kind: 'pc', name: 'Office', ref: 'office', commOnly: false, addedAt: 0 } as const;

/** The older PC of the two keeps the number 1, which all ids here carry. Gives the new ids by the old. */
async function meetOffice({ numbers }: Services): Promise<Record<string, string>> {
  const { ids } = await numbers.exchange(async () => ({ users: [], devices: [office] }));
  return Object.fromEntries(ids);
}

test('a turn that runs while ids move begins anew under the new ones, and answers once, where it was asked', async () => {
  const { services, chat, say, next, attempts, answers, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'How far are we?');
  const cut = await next();
  cut.onEvent({ type: 'text', delta: `<chat to="${room}">Halfway.</chat> And now` });

  const { [room]: newRoom = '', [ben]: newBen = '' } = await meetOffice(services);
  expect([newRoom, newBen].map((id) => id.split('.')[1])).toEqual(['2', '2']);
  expect(cut.signal.aborted).toBe(true);
  // The other PC's records come in, with the ids that this PC's had.
  insertRows(services.db, 'conversations', { id: room, title: 'Of the office' });
  await cut.end('Too late');

  const again = await next();
  expect(attempts).toEqual([]);
  expect(again.agentId).toBe(newBen);
  expect(again.text).toContain(`[${newRoom} "Launch"`);
  expect(JSON.stringify([again.system, again.input])).not.toContain(room);
  await again.end(`<chat to="${newRoom}">Halfway.</chat><chat to="${newRoom}">Done.</chat><idle/>`);
  expect(answers(newRoom).map(({ body }) => body)).toEqual(['Halfway.', 'Done.']);
  expect(answers(room)).toEqual([]);
  expect(services.wakes.list(newBen)).toEqual([]);
  expect(services.log.problems()).toEqual([]);
});

test('the parts of split work begin anew too, and come back to the agent under its new id', async () => {
  const { services, ben, origin, split, states, next, attempts } = await benSplits();
  const group = split(['Hotels']);
  await origin.end('My part is on it.');
  await next();
  const { [ben]: newBen } = await meetOffice(services);

  const again = await next();
  expect([again.agentId, states(group)]).toEqual([newBen, 'running: running']);
  await again.end('The Ritz');
  const merging = await next();
  expect([merging.agentId, merging.text]).toEqual([newBen, expect.stringContaining('The Ritz')]);
  await merging.end('The Ritz it is.');
  expect([states(group), attempts]).toEqual(['gathered: done', []]);
});
