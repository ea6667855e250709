import { WebSocket } from 'ws';
import { type ErrorData, OstrelError } from '../../common/errors.ts';
import type { Answer } from './answer.ts';

export interface HeardEvent<Data = unknown> {
  event: string;
  data: Data;
}

type Frame = Partial<HeardEvent> & { id?: number; result?: unknown; error?: ErrorData };

export function asError({ code, message, ...options }: ErrorData): OstrelError {
  return new OstrelError(code, message, options);
}

/** A JSON-RPC client on `/ws`. A refused call rejects with the runtime's error. */
export class RpcClient {
  /** Every event so far, unless a listener of `onEvent` takes them. */
  readonly events: HeardEvent[] = [];
  readonly closed: Promise<{ code: number; reason: string }>;
  onEvent = (event: HeardEvent): void => void this.events.push(event);
  readonly #pending = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  #lastId = 0;

  static async connect(port: number, hello: Record<string, unknown>): Promise<RpcClient> {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/ws`);
    await new Promise((resolve, reject) => socket.once('open', resolve).on('error', reject));
    socket.send(JSON.stringify({ protocol: 1, ...hello }));
    return new RpcClient(socket);
  }

  private constructor(readonly socket: WebSocket) {
    socket.on('message', (text) => this.#receive(JSON.parse(String(text))));
    this.closed = new Promise((resolve) =>
      socket.once('close', (code, reason) => {
        for (const call of this.#pending.values()) call.reject(new Error(`The socket closed: ${code} ${reason}`));
        resolve({ code, reason: String(reason) });
      }),
    );
  }

  call<Name extends string>(method: Name, params?: unknown): Promise<Answer<Name>> {
    if (this.socket.readyState !== WebSocket.OPEN) return Promise.reject(new Error('The socket is closed.'));
    const id = ++this.#lastId;
    this.socket.send(JSON.stringify({ id, method, params }));
    return new Promise((resolve, reject) =>
      this.#pending.set(id, { resolve: (result) => resolve(result as Answer<Name>), reject }),
    );
  }

  async subscribe(...topics: string[]): Promise<void> {
    await this.call('events.subscribe', { topics });
  }

  /** The data of the events of one name heard so far. */
  heard<Data = unknown>(name: string): Data[] {
    return this.events.filter(({ event }) => event === name).map(({ data }) => data as Data);
  }

  close(): void {
    this.socket.terminate();
  }

  #receive({ id, result, error, event, data }: Frame): void {
    if (event) this.onEvent({ event, data });
    if (id === undefined) return;
    const call = this.#pending.get(id);
    this.#pending.delete(id);
    if (error) call?.reject(asError(error));
    else call?.resolve(result);
  }
}
