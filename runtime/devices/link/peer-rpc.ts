import { errorData } from '../../../common/error-data.ts';
import { errorText, isErrorCode, OstrelError } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { LinkChannel } from './link-channel.ts';
import type { PeerHandler } from './peer-method-roles.ts';

interface Waiting {
  settle(answer: JsonObject): void;
  fail(error: OstrelError): void;
}

export interface PeerCallOptions {
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** What calls need of their link. */
export interface RpcChannel extends Pick<LinkChannel, 'closed' | 'send' | 'onMessage' | 'close'> {
  peer: Pick<LinkChannel['peer'], 'id'>;
  onClose(listener: () => void): void;
}

const defaultTimeoutMs = 2 * minuteMs;
const offline = () =>
  new OstrelError('unavailable', 'The linked device is offline.', { details: { reachable: false } });
const cancelled = () => new OstrelError('cancelled', 'Cancelled.');

/** Calls over one link, in both directions at once. */
export class PeerRpc {
  #lastId = 0;
  readonly #waiting = new Map<number, Waiting>();
  /** What runs here for the other side, with the id that it gave the call: it may give the same one twice. */
  readonly #running = new Map<AbortController, number>();

  constructor(
    private readonly channel: RpcChannel,
    private readonly handlerOf: (method: string) => PeerHandler | undefined,
    private readonly timers: Timers = unrefTimers,
  ) {
    channel.onMessage((message) => this.#receive(message));
    channel.onClose(() => {
      const text =
        'The link dropped while the call ran; on that PC it runs on to its end – its answer did not come back.';
      for (const { fail } of [...this.#waiting.values()]) fail(new OstrelError('unavailable', text));
    });
  }

  async call(method: string, params: unknown, { timeoutMs, signal }: PeerCallOptions = {}): Promise<unknown> {
    if (this.channel.closed) throw offline();
    if (signal?.aborted) throw cancelled();
    const id = ++this.#lastId;
    const ended = new AbortController();
    try {
      return await new Promise((resolve, reject) => {
        this.#waiting.set(id, {
          settle: ({ result, error }) => (error === undefined ? resolve(result) : reject(refusalIn(error))),
          fail: reject,
        });
        const late = () => reject(new OstrelError('timeout', 'The linked device did not answer in time.'));
        const timer = this.timers.set(late, timeoutMs ?? defaultTimeoutMs);
        ended.signal.addEventListener('abort', () => this.timers.clear(timer));
        const cancel = () => {
          reject(cancelled());
          // Why it ends counts there too: with a turn that the person stops, its questions go.
          this.#trySend({ cancel: id, error: errorData(signal?.reason) });
        };
        signal?.addEventListener('abort', cancel, { signal: ended.signal });
        this.channel.send({ id, method, params: params ?? null });
      });
    } catch (error) {
      throw error instanceof OstrelError ? error : offline();
    } finally {
      ended.abort();
      this.#waiting.delete(id);
    }
  }

  get isServing(): boolean {
    return this.#running.size > 0;
  }

  /** A link that is dropped on purpose ends what the other side has running here. */
  stop(): void {
    this.endCalls();
    this.channel.close();
  }

  endCalls(): void {
    for (const running of this.#running.keys()) running.abort();
  }

  /** Ends the link once no call has run on it for a moment: one may still be on its way. */
  retire(): void {
    let quietChecks = 0;
    const timer = setInterval(() => {
      quietChecks = this.#waiting.size + this.#running.size > 0 ? 0 : quietChecks + 1;
      if (!this.channel.closed && quietChecks < 2) return;
      clearInterval(timer);
      this.channel.close();
    }, secondMs).unref();
  }

  #receive(message: unknown): void {
    if (!isPlainObject(message)) return;
    const { id, method, params, cancel, error } = message;
    if (typeof cancel === 'number') this.#cancel(cancel, error ? refusalIn(error) : cancelled());
    else if (typeof id !== 'number') return;
    else if (typeof method === 'string') void this.#serve(id, method, params);
    else this.#waiting.get(id)?.settle(message);
  }

  #cancel(id: number, reason: OstrelError): void {
    for (const [running, given] of this.#running) if (given === id) running.abort(reason);
  }

  async #serve(id: number, method: string, params: unknown): Promise<void> {
    const running = new AbortController();
    this.#running.set(running, id);
    let answer: JsonObject;
    try {
      const handler = this.handlerOf(method);
      if (!handler) throw new OstrelError('not_found', `Unknown peer method ${method}.`);
      answer = { id, result: (await handler(params, this.channel.peer.id, running.signal)) ?? null };
    } catch (error) {
      answer = { id, error: errorData(error) };
    }
    this.#running.delete(running);
    if (this.channel.closed) return;
    try {
      this.channel.send(answer);
    } catch (error) {
      const message = `The call ran on that PC, but its answer did not come back. ${errorText(error)}`;
      this.#trySend({ id, error: { code: 'bad_request', message } });
    }
  }

  #trySend(message: JsonObject): void {
    try {
      this.channel.send(message);
    } catch {
      // Whoever waits for it learns that the link has dropped.
    }
  }
}

function refusalIn(error: unknown): OstrelError {
  const { code, message, retryAfterMs, details } = isPlainObject(error) ? error : {};
  return new OstrelError(isErrorCode(code) ? code : 'internal', typeof message === 'string' ? message : 'It failed.', {
    retryAfterMs: typeof retryAfterMs === 'number' ? retryAfterMs : undefined,
    details: isPlainObject(details) ? details : undefined,
  });
}
