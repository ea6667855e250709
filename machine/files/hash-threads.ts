import { existsSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { attempt } from '../../common/attempt.ts';
import { secondMs } from '../../common/time/durations.ts';
import { refuseHeldFile } from './held-files.ts';

interface Job {
  path: string;
  /** With nothing when no thread could read the file. */
  settle(sha?: string): void;
}

export const mostThreads = 4;
const idleMs = 10 * secondMs;

/** Hashes large files beside the runtime, which goes on meanwhile. */
export class HashThreads {
  readonly #waiting: Job[] = [];
  /** What gives an idle thread its next file. */
  readonly #idle = new Set<() => void>();
  #running = 0;

  constructor(private readonly workerFile: URL) {}

  /** Nothing when that fails, or when there are no threads, as where the runtime was not built. */
  sha256(path: string): Promise<string | undefined> {
    return new Promise((settle) => {
      refuseHeldFile(path);
      this.#waiting.push({ path, settle });
      const [next] = this.#idle;
      if (next) next();
      else if (this.#running < mostThreads) this.#start();
    });
  }

  #start(): void {
    const worker = attempt(() => (existsSync(this.workerFile) ? new Worker(this.workerFile) : undefined));
    if (!worker) {
      if (this.#running === 0) this.#giveUp();
      return;
    }
    this.#running++;
    let job: Job | undefined;
    let timer: NodeJS.Timeout | undefined;
    const next = () => {
      clearTimeout(timer);
      this.#idle.delete(next);
      job = this.#waiting.shift();
      if (job) {
        worker.ref();
        worker.postMessage(job.path);
        return;
      }
      worker.unref();
      this.#idle.add(next);
      timer = setTimeout(() => {
        this.#idle.delete(next);
        void worker.terminate();
      }, idleMs).unref();
    };
    worker.on('message', (sha?: string) => {
      job?.settle(sha);
      next();
    });
    // Its end follows.
    worker.on('error', () => {});
    worker.on('exit', () => {
      clearTimeout(timer);
      this.#idle.delete(next);
      this.#running--;
      job?.settle();
      if (this.#running === 0) this.#giveUp();
    });
    next();
  }

  #giveUp(): void {
    for (const { settle } of this.#waiting.splice(0)) settle();
  }
}

export const hashThreads = new HashThreads(new URL('hash-worker.js', import.meta.url));
