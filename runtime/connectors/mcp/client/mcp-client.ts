import { attempt } from '../../../../common/attempt.ts';
import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { classifyJsonRpc, type JsonRpcId, rpcFailure, rpcResult } from '../../../tools/mcp/json-rpc.ts';
import type { AppConnection, McpServerInfo, McpTool, McpToolResult, ToolCallOptions } from '../app-connection.ts';
import {
  HttpStatusError,
  McpAuthRequired,
  McpProtocolError,
  McpTimeout,
  McpTransportError,
  McpVersionUnsupported,
  ModernAnswer,
  SessionExpired,
} from '../mcp-errors.ts';
import type { IncomingHandler, McpWire } from '../mcp-wire.ts';
import { listAllTools, readServerInfo, readToolResult } from './read-answers.ts';

/** An app that asks faster than it takes the answers goes without the rest. */
const maxAnswersUnderWay = 20;

const longestCallMs = 30 * minuteMs;

interface McpClientOptions {
  clientInfo: { name: string; version: string };
  /** The time limit of a request that has none of its own. */
  timeoutMs?: number;
  /** Its abort closes the client. */
  lifetime?: AbortSignal;
}

const callLimitMs = 5 * minuteMs;
/** The first is offered. The last is taken, but never offered. */
const sessionVersions = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05'];
/** Knows no session: every message says which version it is in. */
const statelessVersion = '2026-07-28';
const unsupportedVersionCode = -32022;

/** One connection to an app: make it, `attach` a wire that was given its `incoming`, then `open` it. */
export class McpClient implements AppConnection {
  info: McpServerInfo = { protocolVersion: '' };

  #isOpen = false;
  #sessions = 0;
  #renewal?: Promise<void>;
  readonly #channel: RequestChannel;
  readonly #listeners = new Set<() => void>();
  readonly #end = () => void this.close();

  constructor(private readonly options: McpClientOptions) {
    this.#channel = new RequestChannel(options.timeoutMs);
  }

  attach(wire: McpWire): void {
    this.#channel.wire = wire;
  }

  /** When it fails, whoever made the client closes it. */
  async open(): Promise<void> {
    const { lifetime } = this.options;
    try {
      await this.#initialize(lifetime).catch((failure) => this.#discover(failure, lifetime));
    } catch (error) {
      const hint = error instanceof McpTimeout ? this.#channel.wire?.hint() : undefined;
      throw hint ? new McpTimeout(hint) : error;
    }
    lifetime?.addEventListener('abort', this.#end, { once: true });
  }

  get isGone(): boolean {
    return this.#channel.wire?.isGone === true;
  }

  listTools(signal?: AbortSignal): Promise<McpTool[]> {
    return listAllTools((params) => this.#request('tools/list', params, { signal }));
  }

  async callTool(
    name: string,
    args: JsonObject,
    { signal, timeoutMs = callLimitMs }: ToolCallOptions = {},
  ): Promise<McpToolResult> {
    const params = { name, arguments: args };
    return readToolResult(await this.#request('tools/call', params, { signal, timeoutMs, toolCall: true }));
  }

  onToolsChanged(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  async close(): Promise<void> {
    this.options.lifetime?.removeEventListener('abort', this.#end);
    this.#listeners.clear();
    await this.#channel.close();
  }

  readonly incoming: IncomingHandler = (received) => {
    const message = classifyJsonRpc(received);
    if (message.kind === 'request') void this.#channel.answer(message.id, message.method);
    if (message.kind !== 'notification') return;
    if (message.method === 'notifications/tools/list_changed') {
      for (const listener of [...this.#listeners]) attempt(listener);
    } else if (message.method === 'notifications/progress') {
      this.#channel.progressed(message.params?.progressToken);
    }
  };

  async #initialize(signal?: AbortSignal): Promise<void> {
    const { clientInfo } = this.options;
    this.#isOpen = false;
    this.#channel.meta = undefined;
    const params = { protocolVersion: sessionVersions[0], capabilities: {}, clientInfo };
    const answer = asObject(await this.#channel.request('initialize', params, { signal }));
    const version = asText(answer.protocolVersion);
    if (version === statelessVersion) throw new ModernAnswer();
    if (!sessionVersions.includes(version)) throw new McpVersionUnsupported();
    this.#channel.wire?.negotiated(version);
    this.info = readServerInfo(answer, version);
    await this.#channel.notify('notifications/initialized');
    this.#isOpen = true;
  }

  /** An app that does not take `initialize` may speak the stateless protocol. */
  async #discover(failure: unknown, signal?: AbortSignal): Promise<void> {
    const isUnknown = failure instanceof HttpStatusError && [400, 404, 405].includes(failure.status);
    if (!isUnknown && !(failure instanceof McpProtocolError) && !(failure instanceof ModernAnswer)) throw failure;
    this.#channel.meta = {
      'io.modelcontextprotocol/protocolVersion': statelessVersion,
      'io.modelcontextprotocol/clientCapabilities': {},
      'io.modelcontextprotocol/clientInfo': this.options.clientInfo,
    };
    try {
      const answer = await this.#channel.request('server/discover', {}, { signal });
      this.info = readServerInfo(asObject(answer), statelessVersion);
      this.#isOpen = true;
    } catch (error) {
      this.#channel.meta = undefined;
      const fault = error instanceof HttpStatusError ? error.rpc : error;
      if (asObject(fault).code === unsupportedVersionCode) throw new McpVersionUnsupported();
      throw error instanceof McpAuthRequired ? error : failure;
    }
  }

  /** Within a session, which is opened anew when the app ended it. */
  async #request(method: string, params: JsonObject, limits: Partial<RequestOptions>): Promise<unknown> {
    if (!this.#isOpen) await this.#renewSession(limits.signal);
    const session = this.#sessions;
    try {
      return await this.#channel.request(method, params, limits);
    } catch (error) {
      if (!(error instanceof SessionExpired)) throw error;
    }
    if (session === this.#sessions) await this.#renewSession(limits.signal);
    try {
      return await this.#channel.request(method, params, limits);
    } catch (error) {
      throw error instanceof SessionExpired ? new McpTransportError(error.message) : error;
    }
  }

  /** Whoever needs it while it is under way waits for the same one, or until their own signal aborts. */
  async #renewSession(signal = new AbortController().signal): Promise<void> {
    this.#renewal ??= (async () => {
      this.#channel.wire?.reset();
      await this.#initialize();
      this.#sessions++;
    })().finally(() => (this.#renewal = undefined));
    await raceAbort(signal, this.#renewal).catch((error) => {
      throw signal.aborted ? cancelled(signal) : error;
    });
  }
}

/** The requests to one app and their limits, whatever protocol they are in. */
class RequestChannel {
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

interface RequestOptions {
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

function cancelled(signal: AbortSignal | undefined, sent = false): Error {
  return signal?.reason instanceof Error ? signal.reason : new McpTransportError('The call was cancelled.', { sent });
}
