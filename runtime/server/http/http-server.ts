import type { IncomingMessage, RequestListener, Server, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import type { AppToken } from '../../../common/app-token.ts';
import { errorText } from '../../../common/errors.ts';
import type { PeerMode } from '../../../common/settings/choices.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { isLoopback } from '../../net/incoming/addresses.ts';
import { refuseSocket } from '../../net/incoming/answers.ts';
import { boundedServer } from '../../net/incoming/bounded-server.ts';
import { HostGuard } from '../../net/incoming/host-guard.ts';
import type { PairingEndpoint } from '../../net/incoming/pair-post.ts';
import type { RequestFacts } from '../../net/incoming/request-facts.ts';
import { externalAgentAuth } from '../../org/external/external-agent-auth.ts';
import type { Services } from '../../services.ts';
import type { RpcHub } from '../rpc/rpc-hub.ts';
import { Admission } from './admission.ts';
import { type Address, Listener } from './listener.ts';
import { EventStreams } from './routes/event-streams.ts';
import { Router } from './routes/router.ts';
import { WebSockets } from './sockets/web-sockets.ts';
import type { StaticUi } from './static/static-ui.ts';
import { TokenChecks } from './token-checks.ts';

const maxWaiting = 64;

export interface HttpServerOptions {
  services: Services;
  rpc: RpcHub;
  ui: StaticUi;
  launchToken: AppToken;
  personToken: AppToken;
  /** Read at the start, and again whenever the settings change. */
  bind(): Address;
  peerMode(): PeerMode;
  pairing: PairingEndpoint;
  helloTimeoutMs?: number;
}

const closeWaitMs = 2000;

/** The company's one HTTP server: pages, calls, events, stored files, engines and linked PCs. */
export class HttpServer {
  readonly #guard: HostGuard;
  readonly #streams: EventStreams;
  readonly #sockets: WebSockets;
  readonly #router: Router;
  readonly #listener: Listener;
  #unsubscribes: (() => void)[] = [];
  #starting?: Promise<Address>;
  #rebinding = Promise.resolve();
  #closing?: Promise<void>;

  constructor(private readonly options: HttpServerOptions) {
    const { services, rpc, peerMode } = options;
    const externals = externalAgentAuth(services);
    const tokens = new TokenChecks({ ...options, pwa: services.pwa, externals });
    this.#guard = new HostGuard({ clock: services.clock });
    const admission = new Admission(services, this.#guard, peerMode);
    this.#streams = new EventStreams(services, rpc, externals);
    this.#sockets = new WebSockets({ ...options, tokens, externals }, admission);
    this.#router = new Router({ ...options, admission, tokens, streams: this.#streams });
    this.#listener = new Listener(services, () => this.#makeServer());
  }

  /** 0 until it listens. */
  get port(): number {
    return this.#listener.port;
  }

  /** Starts once; a start that failed may be tried again. */
  listen(): Promise<Address> {
    this.#starting ??= this.#start().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    });
    return this.#starting;
  }

  /** Moves to the host that the settings ask for, after any move already under way. */
  rebind(): Promise<void> {
    this.#rebinding = this.#rebinding
      .then(async () => {
        await this.#starting;
        const host = await this.#listener.moveTo(this.options.bind().host);
        if (host && isLoopback(host)) this.#drop(({ remote }) => !isLoopback(remote), 'this computer');
      })
      .catch((error: unknown) => this.options.services.log.error('http rebind failed', { error: errorText(error) }));
    return this.#rebinding;
  }

  /** Under which names other devices may ask for pages. Another program is asked for them, which takes a while. */
  async readAddresses(): Promise<void> {
    const { pwa, log } = this.options.services;
    await guardedAsync(log, 'web app addresses not read', async () => this.#guard.setServed(await pwa.urls()));
  }

  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #start(): Promise<Address> {
    const address = await this.#listener.start(this.options.bind());
    const { bus } = this.options.services;
    this.#unsubscribes = [
      bus.on('device.upserted', ({ id, status }) => {
        if (status === 'revoked') this.#sockets.clients.closeDevice(id);
      }),
      bus.on('pwa.updated', ({ urls }) => this.#guard.setServed(urls)),
      bus.on('settings.updated', ({ pwa }) => {
        if (pwa.bind === 'tailscale') this.#drop(({ secure, path }) => !secure && path !== '/peer', 'the tailnet');
        void this.rebind();
      }),
    ];
    return address;
  }

  async #close(): Promise<void> {
    this.#listener.retire();
    await this.#starting?.catch(() => {});
    for (const unsubscribe of this.#unsubscribes) unsubscribe();
    await this.#rebinding;
    this.#streams.closeAll();
    await this.#sockets.close();
    await waitAtMost(closeWaitMs, this.#listener.close());
  }

  #makeServer(): Server {
    const route = answerInOrder((request, response) => this.#router.route(request, response));
    return boundedServer({ headersTimeout: 30_000, requestTimeout: 120_000 })
      .on('request', route)
      .on('upgrade', (request, socket, head) => this.#sockets.onUpgrade(request, socket, head))
      .on('clientError', (_, socket) => refuseSocket(socket, 400));
  }

  #drop(test: (facts: RequestFacts) => boolean, limitedTo: string): void {
    this.#sockets.closeWhere(test, `access limited to ${limitedTo}`);
    this.#streams.closeWhere(({ facts }) => test(facts));
  }
}

/**
 * Serves the pipelined requests of a connection one after another. An answer that waits behind another never hears
 * that its client has gone, so one begun early would keep its open file or its event stream for ever.
 */
function answerInOrder(serve: (request: IncomingMessage, response: ServerResponse) => unknown): RequestListener {
  const waiting = new WeakMap<Socket, number>();
  const count = (socket: Socket, change: number) => {
    const total = (waiting.get(socket) ?? 0) + change;
    waiting.set(socket, total);
    return total;
  };
  return (request, response) => {
    const { socket } = request;
    if (response.socket) return serve(request, response);
    if (count(socket, 1) > maxWaiting) return socket.destroy();
    // A moment later: the event comes in the middle of handing the socket over.
    return response.once('socket', () =>
      queueMicrotask(() => {
        count(socket, -1);
        if (!socket.destroyed) serve(request, response);
      }),
    );
  };
}
