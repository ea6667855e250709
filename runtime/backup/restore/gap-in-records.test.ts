import { expect, test } from 'vitest';
import { dayMs } from '../../../common/time/durations.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { backUp, withDatabase, writtenCompany } from '../company.test-support.ts';
import { applyStagedRestore } from './apply-staged-restore.ts';
import { gapLine } from './gap-in-records.ts';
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
