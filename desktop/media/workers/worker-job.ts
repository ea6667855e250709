import type { ReadStream } from 'node:fs';

/** A stored file in work. Only the first outcome counts. */
export class WorkerJob<Result = unknown> {
  readonly streams = new Set<ReadStream>();
  readonly outcome: Promise<Result>;
  #settle?: { resolve(result: Result): void; reject(error: Error): void };

  constructor(
    readonly number: number,
    readonly file: { path: string; size: number; mime: string },
  ) {
    this.outcome = new Promise((resolve, reject) => {
      this.#settle = { resolve, reject };
    });
    // It may fail before anybody waits for it.
    this.outcome.catch(() => {});
  }

  get settled(): boolean {
    return this.#settle === undefined;
  }

  succeed(result: Result): void {
    this.#settle?.resolve(result);
    this.#settle = undefined;
  }

  fail(error: Error): void {
    this.#settle?.reject(error);
    this.#settle = undefined;
  }

  /** Lets go of the file. */
  end(): void {
    for (const stream of this.streams) stream.destroy();
  }
}
