import { existsSync, statSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { attempt } from '../../../common/attempt.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Database } from '../database.ts';
import { type LogThreadStart, logStates } from './log-states.ts';

const lookMs = secondMs;
/** The log is put away once it has grown to this, or after so many writes: its file keeps its size then. */
const fullBytes = 4 * mebibyte;
const manyWrites = 1000;
/** Unless it is larger than that. To write into a file costs less than to have it grow. */
const mostKeptBytes = 4 * fullBytes;
/** With so many pages in the log, a commit copies them itself: as long as the thread works, and without it. */
const pages = { withThread: 16_000, alone: 1000 };
const longestWorkMs = 10 * secondMs;
const { rests, works, closed } = logStates;

/**
 * Has the write-ahead log copied into the data file by a thread of its own, the bundle of `log-worker.ts`. Without one, as
 * where the runtime was not built, a commit that finds the log full does that, and holds up all who wait for an answer.
 * The thread has the file open until `db` is closed: whoever replaces the file closes that first.
 */
export function startLogThread(db: Database, workerFile: URL | string): void {
  const thread = existsSync(workerFile) ? new LogThread(db, workerFile) : undefined;
  db.onClose = () => thread?.stop();
}

class LogThread {
  readonly #state = new Int32Array(new SharedArrayBuffer(4));
  readonly #timer = setInterval(() => this.#look(), lookMs).unref();
  #worker?: Worker;
  #isAtWork = false;
  #isWithoutWorker = false;
  #isSyncing = false;
  #keptBytes = fullBytes;
  #keptWrites = 0;

  constructor(
    private readonly db: Database,
    private readonly workerFile: URL | string,
  ) {
    this.#allow(pages.withThread);
  }

  /** Returns once the thread has let go of the file. */
  stop(): void {
    clearInterval(this.#timer);
    const wasAtWork = Atomics.compareExchange(this.#state, 0, rests, closed) === works;
    if (wasAtWork) Atomics.wait(this.#state, 0, works, longestWorkMs);
    Atomics.store(this.#state, 0, closed);
    void this.#worker?.terminate();
  }

  #look(): void {
    void this.#toDisk();
    if (this.#isWithoutWorker || this.#isAtWork) return;
    if (this.#logBytes() <= this.#keptBytes && this.db.writes < this.#keptWrites + manyWrites) return;
    this.#isAtWork = true;
    this.#worker ??= this.#start();
    this.#worker.postMessage('put away');
  }

  /** The system itself may wait for half a minute, and a power cut would take all of that back. */
  async #toDisk(): Promise<void> {
    if (this.#isSyncing) return;
    this.#isSyncing = true;
    // Whoever needs to know that it is there asks `toDisk` or `onDisk`.
    await this.db.onDisk().catch(() => {});
    this.#isSyncing = false;
  }

  /** What was written meanwhile is little. Until it is put away too, the log begins nowhere anew, and grows. */
  #finish(): void {
    const { db } = this;
    this.#isAtWork = false;
    if (!db.isOpen) return;
    const bytes = this.#logBytes();
    const isLarge = bytes > mostKeptBytes;
    attempt(() => db.raw.pragma(`wal_checkpoint(${isLarge ? 'TRUNCATE' : 'PASSIVE'})`));
    this.#keptBytes = isLarge ? fullBytes : Math.max(bytes, fullBytes);
    this.#keptWrites = db.writes;
  }

  #logBytes(): number {
    return attempt(() => statSync(`${this.db.raw.name}-wal`).size) ?? 0;
  }

  #start(): Worker {
    const workerData: LogThreadStart = { file: this.db.raw.name, state: this.#state };
    const worker = new Worker(this.workerFile, { workerData });
    worker.unref();
    worker.on('message', () => this.#finish());
    worker.on('error', () => this.#giveUp());
    worker.on('exit', () => {
      this.#worker = undefined;
      this.#isAtWork = false;
    });
    return worker;
  }

  #giveUp(): void {
    this.#isWithoutWorker = true;
    this.#allow(pages.alone);
  }

  #allow(count: number): void {
    if (this.db.isOpen) this.db.raw.pragma(`wal_autocheckpoint = ${count}`);
  }
}
