import { expect, test } from 'vitest';
import { dayMs } from '../../../common/time/durations.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { gapLine, isInGap, noteGap } from '../../storage/gap-in-records.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { backUp, withDatabase, writtenCompany } from '../company.test-support.ts';
import { applyStagedRestore } from './apply-staged-restore.ts';
import { stageRestore } from './restore-marker.ts';

test('agents that would order a second time are told what their restored records do not know', async () => {
  const paths = writtenCompany('x');
  stageRestore(paths.data, (await backUp(paths)).path, 1);
  const restoredAt = Date.now() + 2 * dayMs;
  await applyStagedRestore(paths, memoryLog(), { now: restoredAt });
  const told = (now: number) =>
    withDatabase(paths, (db) => gapLine({ kv: new KvStore(db), clock: { now: () => now } }, 'UTC'));
  expect(told(restoredAt)).toMatch(/what happened between .+ and .+ may be missing .+ I check outside/);
  expect(told(restoredAt + 15 * dayMs)).toBeUndefined();
});

test('a backup from while the clock was ahead is taken to be as old as its last line from before', () => {
  const db = databaseAt();
  insertRows(db, 'conversations', { id: 'c' });
  const line = { conversation_id: 'c', author_id: 'human', author_kind: 'human' };
  insertRows(
    db,
    'messages',
    { ...line, id: 'm1', seq: 1, created_at: 10 },
    { ...line, id: 'm2', seq: 2, created_at: 900 },
  );
  noteGap(db, { from: 950, to: 100 });
  const isMissing = (at: number) => isInGap({ kv: new KvStore(db) }, at);
  expect([5, 50, 150].map(isMissing)).toEqual([false, true, false]);
});
