import { asObject, type JsonObject } from '../../../../common/json.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { type JsonRpcId, rpcFailure, rpcResult } from '../../../tools/mcp/json-rpc.ts';
import { McpTimeout, McpTransportError } from '../mcp-errors.ts';
import type { McpWire } from '../mcp-wire.ts';

/** An app that asks faster than it takes the answers goes without the rest. */
const maxAnswersUnderWay = 20;

const longestCallMs = 30 * minuteMs;

/** The requests to one app and their limits, whatever protocol they are in. */
export class RequestChannel {
  wire?: McpWire;
  /** What every message carries. */
  meta?: JsonObject;

  #lastId = 0;
  #closed = false;
  #answersUnderWay = 0;
  readonly #running = new Map<unknown, RunningRequest>();

  constructor(private readonly usualLimitMs = minuteMs) {}

  async request(method: string, params: JsonObject, limits: Partial<RequestOptions> = {}): Promise<unknown> {
    const { signal, timeoutMs = this.usualLimitMs, toolCall = false } = limits;
    if (this.#closed || !this.wire) throw new McpTransportError('The connection to the app is closed.');
    if (signal?.aborted) throw cancelled(signal);
    const id = ++this.#lastId;
    const running = new RunningRequest({ signal, timeoutMs, toolCall });
    this.#running.set(id, running);
    try {
      const whole = this.#withMeta(params, toolCall ? { progressToken: id } : {});
      const message = { jsonrpc: '2.0', id, method, params: whole } as const;
      const { error, result } = await this.wire.send(message, running.signal, toolCall);
      if (error) throw error;
      return result;
    } catch (error) {
      if (!running.ending) throw error;
      if (running.ending !== 'closed' && method !== 'initialize') {
        const reason = running.ending === 'timed out' ? 'The request timed out.' : 'The request was cancelled.';
        void this.notify('notifications/cancelled', { requestId: id, reason });
      }
      throw running.failure();
    } finally {
      running.release();
      this.#running.delete(id);
    }
  }

  /** Whether the app hears of it changes nothing. */
  async notify(method: string, params: JsonObject = {}): Promise<void> {
    await this.wire?.deliver({ jsonrpc: '2.0', method, params: this.#withMeta(params) }).catch(() => {});
  }

  /** What the app may ask of us is whether we are there. */
  async answer(id: JsonRpcId, method: string): Promise<void> {
    if (this.#answersUnderWay >= maxAnswersUnderWay) return;
    this.#answersUnderWay++;
    const answer = method === 'ping' ? rpcResult(id, {}) : rpcFailure(id, -32601, 'Not supported by this client.');
    await this.wire?.deliver(answer).catch(() => {});
    this.#answersUnderWay--;
  }

  progressed(token: unknown): void {
    this.#running.get(token)?.progressed();
  }

  async close(): Promise<void> {
    if (this.#closed) return;
    this.#closed = true;
    for (const running of this.#running.values()) running.end('closed');
    await this.wire?.close();
  }

  #withMeta(params: JsonObject, own: JsonObject = {}): JsonObject {
    const meta = { ...asObject(params._meta), ...own, ...this.meta };
    return Object.keys(meta).length > 0 ? { ...params, _meta: meta } : params;
  }
}

type Ending = 'timed out' | 'cancelled' | 'closed';

export interface RequestOptions {
  signal?: AbortSignal;
  timeoutMs: number;
  toolCall?: boolean;
}

/** One request under way, and what may end it before its answer. */
class RunningRequest {
  ending?: Ending;
  readonly #controller = new AbortController();
  readonly #startedAt = performance.now();
  readonly #cancel = () => this.end('cancelled');
  #timer: unknown;

  constructor(private readonly options: RequestOptions) {
    options.signal?.addEventListener('abort', this.#cancel);
    this.#expireIn(options.timeoutMs);
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  /** A tool that tells of its progress gets its whole time again, though not for ever. */
  progressed(): void {
    const leftMs = this.#startedAt + longestCallMs - performance.now();
    if (this.options.toolCall && leftMs > 0) this.#expireIn(Math.min(this.options.timeoutMs, leftMs));
  }

  end(ending: Ending): void {
    this.ending ??= ending;
    this.#controller.abort();
  }

  /** Once it has its answer or has failed. */
  release(): void {
    unrefTimers.clear(this.#timer);
    this.options.signal?.removeEventListener('abort', this.#cancel);
  }

  /** What its caller hears after `end`. */
  failure(): Error {
    const { signal, toolCall: sent } = this.options;
    if (this.ending === 'timed out') return new McpTimeout(undefined, { sent });
    if (this.ending === 'closed') return new McpTransportError('The connection to the app was closed.', { sent });
    return cancelled(signal, sent);
  }

  #expireIn(ms: number): void {
    unrefTimers.clear(this.#timer);
    this.#timer = unrefTimers.set(() => this.end('timed out'), ms);
  }
}

export function cancelled(signal: AbortSignal | undefined, sent = false): Error {
  return signal?.reason instanceof Error ? signal.reason : new McpTransportError('The call was cancelled.', { sent });
}
