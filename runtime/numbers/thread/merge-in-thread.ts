import { setTimeout as sleep } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { attempt } from '../../../common/attempt.ts';
import type { Database } from '../../storage/database.ts';
import type { ListsMerge } from '../merge/merge-lists.ts';
import type { NumberingResult } from '../merge/numbering-result.ts';
import { idMoves } from '../restamp/id-moves.ts';
import { phases, type ThreadStart, turn } from './phases.ts';

const waitMs = 1000;

/**
 * Merges on a connection of its own, while this thread goes on answering from what the database said before. Whatever is
 * written here comes first: the merge then gives way, and nothing has happened. `merged` runs in the step in which the new
 * ids begin to hold.
 */
export async function mergeInThread<Done>(
  db: Database,
  workerFile: string | URL,
  merge: ListsMerge,
  merged: (result: NumberingResult) => Done,
): Promise<{ done: Done } | 'gave way' | 'failed'> {
  const phase = new Int32Array(new SharedArrayBuffer(4));
  let hasGivenWay = false;
  db.beforeWrite = () => {
    db.beforeWrite = undefined;
    hasGivenWay = true;
    giveWay(db, phase);
  };
  try {
    const workerStart: ThreadStart = { file: db.raw.name, merge, phase };
    const worker = new Worker(workerFile, { workerData: workerStart });
    const result = await new Promise<NumberingResult | undefined>((resolve) => {
      worker.once('message', resolve);
      worker.once('error', () => resolve(undefined));
      worker.once('exit', () => resolve(undefined));
    });
    // All that is cached here goes with the commit: better before it, in a step of its own.
    db.raw.pragma('shrink_memory');
    await sleep(1);
    if (hasGivenWay) return 'gave way';
    db.beforeWrite = undefined;
    if (!result || !commits(db, phase)) return 'failed';
    // Nothing that was read before still holds.
    db.writes++;
    return { done: merged(result) };
  } finally {
    db.beforeWrite = undefined;
  }
}

/** Returns once the thread has taken back what it had written: until then, nobody else could write. */
function giveWay(db: Database, phase: Int32Array): void {
  const before = Atomics.exchange(phase, 0, phases.givesWay);
  Atomics.notify(phase, 0);
  if (before !== phases.works && before !== phases.asks) return;
  // It hears of it between two statements, and one may go on for long. Should it be gone, the database is free.
  const isFree = () => attempt(() => db.tx(() => true)) === true;
  while (Atomics.wait(phase, 0, phases.givesWay, waitMs) === 'timed-out' && !isFree());
}

function commits(db: Database, phase: Int32Array): boolean {
  const lastMove = () => idMoves(db).at(-1)?.id;
  const before = lastMove();
  if (!turn(phase, 'asks', 'commits')) return false;
  while (Atomics.wait(phase, 0, phases.commits, waitMs) === 'timed-out') {
    // Should the thread be gone, the database knows whether it had come so far.
    const hasMoved = attempt(() => db.tx(() => lastMove() !== before));
    if (hasMoved !== undefined) return hasMoved;
  }
  return Atomics.load(phase, 0) === phases.hasCommitted;
}
