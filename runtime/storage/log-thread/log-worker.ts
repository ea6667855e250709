// The thread that copies the write-ahead log into the data file, whenever it is told to. It is bundled by itself.

import { parentPort, workerData } from 'node:worker_threads';
import Sqlite from 'better-sqlite3';
import { secondMs } from '../../../common/time/durations.ts';
import { type LogThreadStart, logStates } from './log-states.ts';

const { file, state }: LogThreadStart = workerData;
const { rests, works } = logStates;
const idleMs = 30 * secondMs;
let idle: NodeJS.Timeout | undefined;

/** The connection lasts no longer than the work: once the runtime has closed the file, somebody may replace it. */
function putAway(): void {
  const db = new Sqlite(file, { fileMustExist: true });
  try {
    // Nobody waits for it, neither who reads nor who writes.
    db.pragma('wal_checkpoint(PASSIVE)');
  } finally {
    db.close();
  }
}

parentPort?.on('message', () => {
  clearTimeout(idle);
  if (Atomics.compareExchange(state, 0, rests, works) !== rests) return;
  try {
    putAway();
  } finally {
    Atomics.store(state, 0, rests);
    Atomics.notify(state, 0);
  }
  parentPort?.postMessage('done');
  idle = setTimeout(() => parentPort?.close(), idleMs);
});
