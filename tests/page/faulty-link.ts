import type { BrowserContext, WebSocketRoute } from 'playwright-core';
import type { ErrorData } from '../../common/errors.ts';
import type { RpcRequest } from '../../common/rpc.ts';

/** Stands between a profile's pages and the runtime's socket, and fails on demand. Page files are still served. */
export class FaultyLink {
  /** Every request that a page sent. */
  readonly requests: RpcRequest[] = [];
  /** The methods of the requests that the runtime has answered. */
  readonly answered: string[] = [];
  /** The methods of those that it answered with an error. */
  readonly refusedByRuntime: string[] = [];
  /** A refusal to give in the runtime's place, or nothing to let the request through; a promise holds it back. */
  refuse: (request: RpcRequest) => ErrorData | undefined | Promise<ErrorData | undefined> = () => undefined;
  /** A result to give in the runtime's place, or a promise of one. */
  answer: (request: RpcRequest) => unknown = () => undefined;
  /** Whatever the runtime says is lost on the way. */
  deaf = false;
  readonly #sockets = new Map<WebSocketRoute, WebSocketRoute>();
  #down = false;

  /** Before the pages open. */
  static async into(profile: BrowserContext): Promise<FaultyLink> {
    const link = new FaultyLink();
    await profile.routeWebSocket(/\/ws$/, (socket) => link.#accept(socket));
    return link;
  }

  get isDown(): boolean {
    return this.#down;
  }

  async cut(): Promise<void> {
    this.#down = true;
    await Promise.all([...this.#sockets].flat().map((socket) => socket.close()));
    this.#sockets.clear();
  }

  mend(): void {
    this.#down = this.deaf = false;
  }

  /** An event in the runtime's place, for what the fake engine does too fast or not at all. */
  push(event: string, data: unknown): void {
    for (const socket of this.#sockets.keys()) socket.send(JSON.stringify({ event, data }));
  }

  sent(method: string): RpcRequest[] {
    return this.requests.filter((request) => request.method === method);
  }

  async #accept(socket: WebSocketRoute): Promise<void> {
    if (this.#down) return socket.close();
    const runtime = socket.connectToServer();
    this.#sockets.set(socket, runtime);
    // Until the page and the runtime have met, some frames are sealed.
    runtime.onMessage((frame) => {
      if (typeof frame !== 'string') return this.deaf || socket.send(frame);
      const { id, error } = JSON.parse(frame);
      const request = id && this.requests.findLast((sent) => sent.id === id);
      if (request) this.answered.push(request.method);
      if (request && error) this.refusedByRuntime.push(request.method);
      if (!this.deaf) socket.send(frame);
    });
    socket.onMessage(async (frame) => {
      if (typeof frame !== 'string') return runtime.send(frame);
      const request: RpcRequest = JSON.parse(frame);
      this.requests.push(request);
      const error = await this.refuse(request);
      const result = await this.answer(request);
      if (error) socket.send(JSON.stringify({ id: request.id, error }));
      else if (result !== undefined) socket.send(JSON.stringify({ id: request.id, result }));
      else runtime.send(frame);
    });
  }
}
