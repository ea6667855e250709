/** Runs captures one at a time, so that two never choose the same id or edit one message at once. */
export class CaptureQueue {
  #last: Promise<unknown> = Promise.resolve();
  #jobs = 0;

  get isIdle(): boolean {
    return this.#jobs === 0;
  }

  run<Result>(job: () => Promise<Result>): Promise<Result> {
    this.#jobs++;
    const result = this.#last.then(job).finally(() => this.#jobs--);
    this.#last = result.catch(() => {});
    return result;
  }
}
