import type { Timers } from './time/timers.ts';

type CallId = number | string;

interface TableOptions<Meta> {
  timers?: Timers;
  /** In milliseconds; none when absent or 0. */
  deadline?: number;
  timeout?(meta: Meta, ms: number): Error;
  expired?(id: CallId, meta: Meta, ms: number): void;
  settled?(meta: Meta): void;
}

interface CallOptions<Meta> {
  meta: Meta;
  id?: CallId;
  deadline?: number;
  signal?: AbortSignal;
  /** The error of an aborted call; `started` says whether it had been sent. */
  stopped?(id: CallId, meta: Meta, started: boolean): Error;
}

interface Waiting<Meta, Answer> {
  meta: Meta;
  resolve(answer: Answer): void;
  reject(error: unknown): void;
  cleanUp(): void;
}

/** The calls to another party that wait for their answers, by id. */
export class PendingCalls<Meta, Answer = unknown> {
  readonly #calls = new Map<CallId, Waiting<Meta, Answer>>();
  #lastId = 0;

  constructor(private readonly options: TableOptions<Meta> = {}) {}

  get size(): number {
    return this.#calls.size;
  }

  call(send: (id: CallId) => void, call: CallOptions<Meta>): Promise<Answer> {
    const { timers, deadline: usualDeadline = 0 } = this.options;
    const { meta, id = ++this.#lastId, deadline = usualDeadline, signal } = call;
    const stopped = (started: boolean) =>
      call.stopped?.(id, meta, started) ?? (signal?.reason instanceof Error ? signal.reason : new Error('Stopped.'));
    return new Promise((resolve, reject) => {
      if (signal?.aborted) throw stopped(false);
      if (this.#calls.has(id)) throw new Error(`A request ${id} already waits.`);
      if (deadline > 0 && !timers) throw new Error('pendingCalls: a deadline needs timers.');
      const timer = deadline > 0 ? timers?.set(() => this.#expire(id, meta, deadline), deadline) : undefined;
      const abort = () => this.#take(id)?.reject(stopped(true));
      const cleanUp = () => {
        timers?.clear(timer);
        signal?.removeEventListener('abort', abort);
      };
      this.#calls.set(id, { meta, resolve, reject, cleanUp });
      signal?.addEventListener('abort', abort);
      try {
        send(id);
      } catch (error) {
        this.#take(id)?.reject(error instanceof Error ? error : new Error(String(error)));
      }
    });
  }

  /** Says whether the call was still waiting. */
  answer(id: CallId, answer: Answer): boolean {
    return this.#settle(id, (call) => call.resolve(answer));
  }

  refuse(id: CallId, error: unknown): boolean {
    return this.#settle(id, (call) => call.reject(error));
  }

  /** Fails every waiting call, or those that pass the filter. */
  close(error: Error | ((meta: Meta) => Error), filter: (meta: Meta) => boolean = () => true): void {
    for (const { id, meta } of this.waiting()) {
      if (filter(meta)) this.#take(id)?.reject(typeof error === 'function' ? error(meta) : error);
    }
  }

  metaOf(id: CallId): Meta | undefined {
    return this.#calls.get(id)?.meta;
  }

  waiting(): { id: CallId; meta: Meta }[] {
    return Array.from(this.#calls, ([id, { meta }]) => ({ id, meta }));
  }

  #settle(id: CallId, settle: (call: Waiting<Meta, Answer>) => void): boolean {
    const call = this.#take(id);
    if (call) settle(call);
    return call !== undefined;
  }

  #expire(id: CallId, meta: Meta, ms: number): void {
    this.#take(id)?.reject(
      this.options.timeout?.(meta, ms) ?? new Error(`No answer within ${Math.round(ms / 1000)} s.`),
    );
    this.options.expired?.(id, meta, ms);
  }

  #take(id: CallId): Waiting<Meta, Answer> | undefined {
    const call = this.#calls.get(id);
    if (!call) return undefined;
    this.#calls.delete(id);
    call.cleanUp();
    this.options.settled?.(call.meta);
    return call;
  }
}
