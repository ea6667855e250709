import { SerialQueue } from '../../../../common/serial-queue.ts';

/** Runs captures one at a time, so that two never choose the same id or edit one message at once. */
export class CaptureQueue {
  readonly #queue = new SerialQueue();
  #jobs = 0;

  get isIdle(): boolean {
    return this.#jobs === 0;
  }

  run<Result>(job: () => Promise<Result>): Promise<Result> {
    this.#jobs++;
    return this.#queue.run(() => job().finally(() => this.#jobs--));
  }
}
