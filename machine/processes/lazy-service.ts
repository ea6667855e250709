import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import { type IdleStopper, idleStopper } from './idle-stopper.ts';

interface LazyServiceOptions<T> {
  start(): Promise<T>;
  stop(instance: T): Promise<void> | void;
  idleMs: number;
  timers?: Timers;
  busy?(instance: T): boolean;
}

/** A service that is started on first use and stopped when it has been idle. */
export class LazyService<T extends object> {
  readonly #idle: IdleStopper;
  #instance?: T;
  #starting?: Promise<T>;

  constructor(private readonly options: LazyServiceOptions<T>) {
    this.#idle = idleStopper({
      idleMs: options.idleMs,
      timers: options.timers ?? unrefTimers,
      // Nobody waits for an idle stop, and its failure must not end the runtime.
      stop: () => void this.stop().catch(() => {}),
      busy: () => Boolean(this.#instance && options.busy?.(this.#instance)),
    });
  }

  /** Callers share a start in progress; a failed start is not remembered. */
  async get(): Promise<T> {
    this.touch();
    if (this.#instance) return this.#instance;
    this.#starting ??= this.#start().finally(() => {
      this.#starting = undefined;
    });
    return this.#starting;
  }

  current(): T | undefined {
    return this.#instance;
  }

  touch(): void {
    if (this.#instance) this.#idle.touch();
  }

  hold(): () => void {
    return this.#idle.hold();
  }

  /** For an instance that ended by itself. */
  ended(instance: T): void {
    if (instance !== this.#instance) return;
    this.#instance = undefined;
    this.#idle.clear();
  }

  async stop(): Promise<void> {
    this.#idle.clear();
    if (this.#starting) await this.#starting.catch(() => {});
    const instance = this.#instance;
    if (!instance) return;
    this.ended(instance);
    await this.options.stop(instance);
  }

  async #start(): Promise<T> {
    this.#instance = await this.options.start();
    this.touch();
    return this.#instance;
  }
}
