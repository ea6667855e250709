// The thread that moves ids in a large company. It is bundled by itself, and does one merge.

import { parentPort, workerData } from 'node:worker_threads';
import { Database } from '../../storage/database.ts';
import { mergeLists } from '../merge/merge-lists.ts';
import { phases, type ThreadStart, turn } from './phases.ts';

const { file, merge, phase }: ThreadStart = workerData;

function goOn(db: Database): void {
  if (Atomics.load(phase, 0) === phases.works) return;
  // Undoing what was written is a write too.
  db.beforeWrite = undefined;
  throw new Error('Something else is written.');
}

if (turn(phase, 'begins', 'works')) {
  const db = new Database(file);
  try {
    // Copying the changes into the file takes as long again, and holds up nobody afterwards.
    db.exec('PRAGMA wal_autocheckpoint = 0');
    db.beforeWrite = () => goOn(db);
    db.tx(() => {
      const result = mergeLists(db, merge, true);
      db.beforeWrite = undefined;
      if (!turn(phase, 'works', 'asks')) throw new Error('Something else is written.');
      parentPort?.postMessage(result);
      Atomics.wait(phase, 0, phases.asks);
      if (Atomics.load(phase, 0) !== phases.commits) throw new Error('Something else is written.');
    });
    turn(phase, 'commits', 'hasCommitted');
    db.raw.pragma('wal_checkpoint(PASSIVE)');
  } catch {
    // Whoever started this does the same by itself, and meets what went wrong.
    Atomics.store(phase, 0, phases.hasEnded);
    Atomics.notify(phase, 0);
  } finally {
    db.close();
  }
}
