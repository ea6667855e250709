import { OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { Serve, Workshop } from '../../platform/shell.ts';

export interface WorkerOptions {
  open(serve: Serve): Promise<Workshop>;
  idleMs?: number;
  timers?: Timers;
}

interface Owner {
  serve: Serve;
  /** What the person reads when no window opens. */
  openFailed: string;
  /** The window died during a job. */
  gone(): void;
}

export const appCloses = () => new OstrelError('unavailable', 'The app is closing.');

/** One unseen window that does its owner's jobs in turn, and closes after a quiet minute. */
export class WorkerWindow {
  readonly timers: Timers;
  readonly #queue = new SerialQueue();
  #count = 0;
  #window?: Promise<Workshop>;
  #idle?: unknown;
  #disposed = false;

  constructor(
    private readonly options: WorkerOptions,
    private readonly owner: Owner,
  ) {
    this.timers = options.timers ?? unrefTimers;
  }

  /** Jobs that wait or run. */
  get pending(): number {
    return this.#count;
  }

  get windowOpen(): boolean {
    return this.#window !== undefined;
  }

  get disposed(): boolean {
    return this.#disposed;
  }

  async enqueue<Result>(job: () => Promise<Result>): Promise<Result> {
    if (this.#disposed) throw appCloses();
    this.#count++;
    try {
      return await this.#queue.run(async () => {
        this.timers.clear(this.#idle);
        if (this.#disposed) throw appCloses();
        return job();
      });
    } finally {
      this.#count--;
      this.#closeWhenIdle();
    }
  }

  async window(): Promise<Workshop> {
    if (this.#disposed) throw appCloses();
    this.#window ??= this.#open();
    return this.#window;
  }

  /** Settles when the page is there. It may have done its job by then. */
  async load(address: string, refusal: string): Promise<void> {
    const window = await this.window();
    await window.load(address).catch(() => throwUnavailable(refusal));
  }

  close(): void {
    const window = this.#window;
    this.#window = undefined;
    window?.then(
      (open) => open.destroy(),
      () => {},
    );
  }

  dispose(): void {
    this.#disposed = true;
    this.timers.clear(this.#idle);
    this.close();
  }

  #open(): Promise<Workshop> {
    const opening = this.options.open(this.owner.serve).then(
      (window) => {
        window.onGone(() => {
          if (this.#window !== opening) return;
          this.close();
          this.owner.gone();
        });
        return window;
      },
      () => {
        if (this.#window === opening) this.#window = undefined;
        return throwUnavailable(this.owner.openFailed);
      },
    );
    return opening;
  }

  #closeWhenIdle(): void {
    if (this.#count > 0 || !this.#window || this.#disposed) return;
    this.timers.clear(this.#idle);
    this.#idle = this.timers.set(() => {
      if (this.#count === 0) this.close();
    }, this.options.idleMs ?? minuteMs);
  }
}
