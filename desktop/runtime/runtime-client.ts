import type { Port } from '../../common/desktop/port.ts';
import { isErrorCode, OstrelError } from '../../common/errors.ts';
import type { EventName, RuntimeEvents } from '../../common/events.ts';
import { asObject, isPlainObject } from '../../common/json.ts';
import type { Method, Result, Sent } from '../../common/methods/methods.ts';
import { PendingCalls } from '../../common/pending-calls.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';

type Listener = (data: never) => void;

const notRunning = () => new OstrelError('unavailable', 'The runtime is not running.');

/** The desktop process's own calls to the runtime. Listeners and topics outlive a runtime. */
export class RuntimeClient {
  readonly #timers: Timers;
  readonly #calls: PendingCalls<string>;
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #topics = new Map<string, number>();
  readonly #waiters = new Set<() => void>();
  #port?: Port;

  constructor({ timers = unrefTimers, timeoutMs = 20_000 }: { timers?: Timers; timeoutMs?: number } = {}) {
    this.#timers = timers;
    this.#calls = new PendingCalls({
      timers,
      deadline: timeoutMs,
      timeout: () => new OstrelError('timeout', 'The runtime did not answer in time.'),
    });
  }

  get connected(): boolean {
    return this.#port !== undefined;
  }

  attach(port: Port): void {
    if (this.#port) this.detach(new OstrelError('unavailable', 'The runtime restarted.'));
    this.#port = port;
    port.onMessage((frame) => {
      if (port === this.#port) this.#receive(frame);
    });
    port.onClose(() => {
      if (port === this.#port) this.detach();
    });
    if (this.#topics.size > 0) this.#tell('events.subscribe', [...this.#topics.keys()]);
    for (const resolve of [...this.#waiters]) resolve();
  }

  detach(error: Error = notRunning()): void {
    const port = this.#port;
    this.#port = undefined;
    port?.close();
    this.#calls.close(error);
  }

  /** Resolves once calls can be made. */
  ready(timeoutMs = 30_000): Promise<void> {
    if (this.connected) return Promise.resolve();
    return new Promise((resolve, reject) => {
      const done = (settle: () => void) => {
        this.#timers.clear(timer);
        this.#waiters.delete(attached);
        settle();
      };
      const attached = () => done(resolve);
      const timer = this.#timers.set(() => done(() => reject(notRunning())), timeoutMs);
      this.#waiters.add(attached);
    });
  }

  async call<Name extends Method>(method: Name, params?: Sent<Name>, timeoutMs?: number): Promise<Result<Name>> {
    const port = this.#port;
    if (!port) throw notRunning();
    const send = (id: number | string) => port.post({ id, method, ...(params !== undefined && { params }) });
    return (await this.#calls.call(send, { meta: method, deadline: timeoutMs })) as Result<Name>;
  }

  /** Events come only for the topics that somebody subscribed to. */
  on<Name extends EventName>(event: Name, listener: (data: RuntimeEvents[Name]) => void): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(listener as Listener));
    return () => void listeners.delete(listener as Listener);
  }

  /** Gives the function that lets the topic go. */
  async subscribe(topic: string): Promise<() => void> {
    const holders = this.#topics.get(topic) ?? 0;
    this.#topics.set(topic, holders + 1);
    if (holders === 0 && this.connected) await this.call('events.subscribe', { topics: [topic] }).catch(() => {});
    let held = true;
    return () => {
      if (held) this.#letGo(topic);
      held = false;
    };
  }

  #letGo(topic: string): void {
    const left = (this.#topics.get(topic) ?? 1) - 1;
    if (left > 0) {
      this.#topics.set(topic, left);
      return;
    }
    this.#topics.delete(topic);
    this.#tell('events.unsubscribe', [topic]);
  }

  #tell(method: 'events.subscribe' | 'events.unsubscribe', topics: string[]): void {
    void this.call(method, { topics }).catch(() => {});
  }

  #receive(frame: unknown): void {
    if (!isPlainObject(frame)) return;
    const { event, data, id, method, error, result } = frame;
    if (typeof event === 'string') {
      for (const listener of [...(this.#listeners.get(event) ?? [])]) {
        try {
          listener(data as never);
        } catch {
          // One listener's failure is not the others'.
        }
      }
    } else if (typeof id !== 'number' || method !== undefined) return;
    else if (error) this.#calls.refuse(id, asError(error));
    else this.#calls.answer(id, result);
  }
}

function asError(error: unknown): OstrelError {
  const { code, message, retryAfterMs, details } = asObject(error);
  return new OstrelError(isErrorCode(code) ? code : 'internal', String(message), {
    retryAfterMs: typeof retryAfterMs === 'number' ? retryAfterMs : undefined,
    details: isPlainObject(details) ? details : undefined,
  });
}
