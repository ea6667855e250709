import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { stillLeft } from './left-lines.ts';

/** By run: which PC sent its record here. */
type Rows = Record<string, string>;

test.each<[string, boolean, Rows, (line: string) => Record<string, JsonObject>]>([
  [
    'was left, and a third PC passed the record on',
    true,
    { 'run at desk': 'server' },
    (line) => ({ desk: { left: [line], leftBy: ['run at desk'] }, server: {} }),
  ],
  [
    'was left on one PC and seen to on another, whose record the first passed on',
    false,
    { 'run at desk': 'desk', 'run at server': 'desk' },
    (line) => ({ desk: { left: [line], leftBy: ['run at desk'] }, server: {} }),
  ],
  ['was left on a PC with an older app', true, { 'run at desk': 'desk' }, (line) => ({ desk: { left: [line] } })],
  [
    'was seen to on this PC since',
    false,
    { 'run at desk': 'desk', 'run here': '' },
    (line) => ({ desk: { left: [line], leftBy: ['run at desk'] } }),
  ],
])('of an agent that comes from another PC, a line that %s: waits %s', async (_, waits, rows, told) => {
  const { services, ben, chat, say } = await testCompany();
  const { id } = say(chat([ben]), 'Count the chairs', { deliver: false });
  for (const [at, [run_id, sender]] of Object.entries(rows).entries())
    insertRows(services.db, 'context_items', {
      agent_id: ben,
      conversation_id: 'main',
      item_id: `t${at}`,
      kind: 'message',
      ref: `msg:${id}`,
      run_id,
      order: at,
      pc: sender || null,
    });
  expect(stillLeft(services, ben, new Map(Object.entries(told(id))))).toEqual(waits ? [id] : []);
});
