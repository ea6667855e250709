// The thread that moves ids in a large company. It is bundled by itself, and does one merge.

import { parentPort, workerData } from 'node:worker_threads';
import { attempt } from '../../../common/attempt.ts';
import { Database } from '../../storage/database.ts';
import { mergeLists } from '../merge/merge-lists.ts';
import { phases, type ThreadStart, turn } from './phases.ts';

const { file, merge, phase }: ThreadStart = workerData;
const db = new Database(file);
// Copying the changes into the file would make the others wait for the commit.
db.raw.pragma('wal_autocheckpoint = 0');

function mergeHere(): void {
  const result = mergeLists(db, merge, true);
  // From here on the phase is asked by itself, and what was written may have to be undone.
  db.beforeWrite = undefined;
  if (!turn(phase, 'works', 'asks')) throw new Error('Something else is written.');
  parentPort?.postMessage(result);
  Atomics.wait(phase, 0, phases.asks);
  if (Atomics.load(phase, 0) !== phases.commits) throw new Error('Something else is written.');
}

db.beforeWrite = () => {
  if (Atomics.load(phase, 0) !== phases.givesWay) return;
  // To undo what was written is a write too.
  db.beforeWrite = undefined;
  throw new Error('Something else is written.');
};

if (turn(phase, 'begins', 'works')) {
  try {
    db.tx(mergeHere);
    turn(phase, 'commits', 'hasCommitted');
  } catch {
    // Whoever started this does the same by itself, and meets what went wrong.
    Atomics.store(phase, 0, phases.hasEnded);
    Atomics.notify(phase, 0);
  }
  attempt(() => db.raw.pragma('wal_checkpoint(PASSIVE)'));
}
db.beforeWrite = undefined;
db.close();
