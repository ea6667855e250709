export interface CheckRequest {
  id: string;
  /** Nobody waits for the answer. */
  background: boolean;
  /** The engine is asked for the full reading, such as banked resets. */
  details: boolean;
}

interface Waiting extends CheckRequest {
  done: (() => void)[];
}

/** Runs one check at a time, in order. Requests for the same account become one. */
export class CheckQueue {
  readonly #waiting: Waiting[] = [];
  #running: Waiting | undefined;
  #drained: Promise<void> | undefined;
  #stopped = false;

  /** Neither callback may fail. */
  constructor(
    private readonly run: (request: CheckRequest) => Promise<void>,
    private readonly onDrained: () => void,
  ) {}

  get draining(): boolean {
    return this.#drained !== undefined;
  }

  /** Resolves when the check has run. `anew` is for a change that a running check cannot have seen. */
  add(request: CheckRequest, anew = false): Promise<void> {
    if (this.#stopped) return Promise.resolve();
    return new Promise((resolve) => {
      const taker = this.#waiting.find(({ id }) => id === request.id) ?? (anew ? undefined : this.#answering(request));
      if (taker) {
        taker.background &&= request.background;
        taker.details ||= request.details;
        taker.done.push(resolve);
      } else this.#waiting.push({ ...request, done: [resolve] });
      this.#drained ??= Promise.resolve().then(() => this.#drain());
    });
  }

  async drained(): Promise<void> {
    await this.#drained;
  }

  /** Nobody is left waiting. */
  stop(): void {
    this.#stopped = true;
    for (const { done } of this.#waiting.splice(0)) for (const resolve of done) resolve();
  }

  #answering({ id, background, details }: CheckRequest): Waiting | undefined {
    const running = this.#running;
    return running?.id === id && (background || !running.background) && (running.details || !details)
      ? running
      : undefined;
  }

  async #drain(): Promise<void> {
    for (let request = this.#waiting.shift(); request; request = this.#waiting.shift()) {
      this.#running = request;
      await this.run(request);
      this.#running = undefined;
      for (const resolve of request.done) resolve();
    }
    this.#drained = undefined;
    this.onDrained();
  }
}
