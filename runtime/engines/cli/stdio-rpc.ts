import type { ChildProcess } from 'node:child_process';
import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import { asObject, asText, isGiven, isPlainObject, type JsonObject, wellFormedJson } from '../../../common/json.ts';
import { PendingCalls } from '../../../common/pending-calls.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { readJsonLines } from '../../../machine/processes/json-lines.ts';

/** What sets one kind of connection apart from another. */
export interface WireProfile {
  /** Every message carries `jsonrpc`, and an absent result is sent as null. */
  jsonrpc2: boolean;
  lineMax?: number;
  closed(reason?: string): Error;
  timeout(method: string): Error;
  remote(error: JsonObject): Error;
  /** The code for the child when the handler fails with this error; nothing for an error that is not the wire's own. */
  codeOf(error: unknown): number | undefined;
}

export interface RpcNotification {
  method: string;
  params: JsonObject;
}

/** JSON-RPC with a child process, one message a line. The child's lease starts and ends the child, not this class. */
export class StdioRpc {
  /** Answers the child's requests. */
  handler?: (method: string, params: JsonObject) => unknown;

  readonly #calls: PendingCalls<string>;
  readonly #listeners = new Set<(notification: RpcNotification) => void>();
  readonly #closeListeners = new Set<(error: Error) => void>();
  #closed?: Error;

  constructor(
    private readonly child: ChildProcess,
    private readonly wire: WireProfile,
  ) {
    if (!child.stdout || !child.stdin) throw wire.closed('no piped stdio');
    this.#calls = new PendingCalls({ timers: unrefTimers, timeout: (method) => wire.timeout(method) });
    const end = (reason: string) => this.close(wire.closed(reason));
    readJsonLines(child.stdout, (message) => this.#receive(message), end, wire.lineMax);
    child.stdin.on('error', () => end('stdin'));
    child.on('exit', () => end('exit')).on('error', () => end('spawn'));
  }

  get isClosed(): boolean {
    return this.#closed !== undefined;
  }

  /** A limit of 0 waits until the answer or the connection's end. */
  request(method: string, params: JsonObject = {}, timeoutMs = 20_000): Promise<unknown> {
    return this.#calls.call((id) => this.#write({ id, method, params }), { meta: method, deadline: timeoutMs });
  }

  /** Throws when the message cannot be written. */
  notify(method: string, params: JsonObject = {}): void {
    this.#write({ method, params });
  }

  onNotification(listener: (notification: RpcNotification) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** After the end, the listener is called at once. */
  onClose(listener: (error: Error) => void): () => void {
    if (this.#closed) listener(this.#closed);
    else this.#closeListeners.add(listener);
    return () => this.#closeListeners.delete(listener);
  }

  close(error: Error = this.wire.closed()): void {
    if (this.#closed) return;
    this.#closed = error;
    this.#calls.close(error);
    for (const listener of this.#closeListeners) attempt(() => listener(error));
    this.#closeListeners.clear();
  }

  #receive(message: unknown): void {
    if (this.#closed || !isPlainObject(message)) return;
    const { id, error } = message;
    const method = asText(message.method);
    const params = asObject(message.params);
    if (method && isGiven(id)) void this.#answer(id, method, params);
    else if (method) for (const listener of this.#listeners) attempt(() => listener({ method, params }));
    else if (typeof id !== 'number') return;
    else if (isPlainObject(error)) this.#calls.refuse(id, this.wire.remote(error));
    else this.#calls.answer(id, message.result);
  }

  async #answer(id: unknown, method: string, params: JsonObject): Promise<void> {
    const outcome = await this.#outcome(method, params);
    attempt(() => this.#write({ id, ...outcome }));
  }

  async #outcome(method: string, params: JsonObject): Promise<JsonObject> {
    if (!this.handler) return { error: { code: -32601, message: 'This action is not available.' } };
    try {
      const result = await this.handler(method, params);
      return { result: this.wire.jsonrpc2 ? (result ?? null) : result };
    } catch (error) {
      const code = this.wire.codeOf(error);
      if (code === undefined) return { error: { code: -32603, message: 'The request failed.' } };
      return { error: { code, message: errorText(error) } };
    }
  }

  #write(message: JsonObject): void {
    if (this.#closed) throw this.#closed;
    const { stdin } = this.child;
    if (!stdin || stdin.destroyed) throw this.wire.closed('stdin unavailable');
    stdin.write(`${wellFormedJson(this.wire.jsonrpc2 ? { jsonrpc: '2.0', ...message } : message)}\n`);
  }
}
