import { Worker } from 'node:worker_threads';
import type { WorkerAnswer, WorkerRequest, WorkerStart } from './worker-messages.ts';

interface Request extends WorkerRequest {
  resolve(vector: Float32Array): void;
  reject(reason: Error): void;
}

interface ThreadOptions {
  workerFile: string | URL;
  start: WorkerStart;
  idleMs: number;
  onFailure(): void;
}

/**
 * One life of the model's worker. Ending a thread while the library loads or runs aborts the whole process, so the
 * requests wait on this side, and a busy worker is ended only after its next answer.
 */
export class ModelThread {
  /** The thread is gone. */
  readonly exited: Promise<void>;
  /** It takes no more requests. */
  ended = false;
  readonly #worker: Worker;
  readonly #requests: Request[] = [];
  #busy = true;
  #seq = 0;
  #idle?: NodeJS.Timeout;

  constructor(private readonly options: ThreadOptions) {
    // Else the library keeps a device id and reports to its maker. Set inside the worker, this has no effect.
    process.env.ORT_DISABLE_TELEMETRY = '1';
    this.#worker = new Worker(options.workerFile, { workerData: options.start });
    this.#worker.on('message', (answer: WorkerAnswer) => this.#heard(answer));
    this.#worker.on('error', (error) => this.#fail(error));
    this.#worker.on('exit', () => this.end(new Error('The embedding model stopped.')));
    this.exited = new Promise((resolve) => this.#worker.once('exit', () => resolve()));
  }

  embed(text: string): Promise<Float32Array> {
    return new Promise((resolve, reject) => {
      this.#requests.push({ seq: ++this.#seq, text, resolve, reject });
      this.#goOn();
    });
  }

  /** Fails the waiting requests at once. */
  end(reason: Error): void {
    this.ended = true;
    for (const { reject } of this.#requests.splice(0)) reject(reason);
    this.#goOn();
  }

  #heard(answer: WorkerAnswer): void {
    this.#busy = false;
    if ('failed' in answer)
      this.#fail(new Error('The embedding model could not be loaded on this PC.', { cause: answer.failed }));
    else if ('vector' in answer) this.#requests.shift()?.resolve(answer.vector);
    else if ('error' in answer)
      this.#requests.shift()?.reject(new Error(answer.error || 'The embedding model failed.'));
    this.#goOn();
  }

  #fail(reason: Error): void {
    if (!this.ended) this.options.onFailure();
    this.end(reason);
  }

  #goOn(): void {
    clearTimeout(this.#idle);
    if (this.#busy) return;
    const [next] = this.#requests;
    if (this.ended) {
      void this.#worker.terminate();
    } else if (next) {
      this.#busy = true;
      this.#worker.ref();
      this.#worker.postMessage({ seq: next.seq, text: next.text } satisfies WorkerRequest);
    } else {
      this.#worker.unref();
      this.#idle = setTimeout(() => this.end(new Error('idle')), this.options.idleMs).unref();
    }
  }
}
