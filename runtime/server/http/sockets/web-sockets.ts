import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { errorText } from '../../../../common/errors.ts';
import { maxRequestBytes } from '../../../../common/rpc.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { KeepAlive } from '../../../devices/keep-alive.ts';
import { markSilent, socketWire } from '../../../devices/link/link-wire.ts';
import { LinkPlaces } from '../../../devices/listener/link-places.ts';
import { refuseSocket } from '../../../net/incoming/answers.ts';
import { countAsKnown } from '../../../net/incoming/bounded-server.ts';
import { logPath, type RequestFacts } from '../../../net/incoming/request-facts.ts';
import type { Admission } from '../admission.ts';
import { type ClientSocketParts, ClientSockets } from './client-sockets.ts';

const maxPeers = 32;
const maxPeerFrame = 8 * mebibyte + 1024;
const goingAway = 1001;
const goodbyeWaitMs = 500;

/** The upgrades of the server: clients on `/ws`, linked PCs on `/peer`. */
export class WebSockets {
  readonly clients: ClientSockets;
  readonly #open = new Map<WebSocket, RequestFacts>();
  readonly #peers = new LinkPlaces(maxPeers);
  readonly #keepAlive: KeepAlive;
  readonly #clientEndpoint = endpoint(maxRequestBytes);
  readonly #peerEndpoint = endpoint(maxPeerFrame);
  #closing = false;

  constructor(
    private readonly parts: ClientSocketParts,
    private readonly admission: Admission,
  ) {
    const { services } = parts;
    this.#keepAlive = new KeepAlive(services.clock, (socket, ms) => {
      if (this.#open.get(socket)?.path !== '/peer') return;
      markSilent(socket);
      services.log.info('peer socket silent', { ms });
    });
    this.clients = new ClientSockets(parts, this.#keepAlive);
  }

  onUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    socket.on('error', () => socket.destroy());
    try {
      const facts = this.#closing ? undefined : this.admission.factsOf(request);
      const status = facts && this.#refusal(request, facts);
      if (!facts || status) refuseSocket(socket, status ?? 503);
      else {
        const endpoint = facts.path === '/ws' ? this.#clientEndpoint : this.#peerEndpoint;
        endpoint.handleUpgrade(request, socket, head, (accepted) => {
          if (facts.path === '/ws') countAsKnown(socket);
          else this.#peers.add(accepted, socket, facts.remote);
          this.#accept(accepted, facts);
        });
      }
    } catch (error) {
      this.parts.services.log.error('http request failed', { path: logPath(request), error: errorText(error) });
      socket.destroy();
    }
  }

  closeWhere(test: (facts: RequestFacts) => boolean, reason: string): void {
    for (const [socket, facts] of this.#open) if (test(facts)) socket.close(goingAway, reason);
  }

  /** Says goodbye, and after a moment cuts whoever has not answered. */
  async close(): Promise<void> {
    this.#closing = true;
    const closed = [...this.#open.keys()].map((socket) => new Promise((resolve) => socket.once('close', resolve)));
    this.clients.stop();
    this.closeWhere(() => true, 'server closing');
    await waitAtMost(goodbyeWaitMs, Promise.all(closed));
    for (const socket of this.#open.keys()) socket.terminate();
    this.#keepAlive.stop();
  }

  #refusal(request: IncomingMessage, facts: RequestFacts): number | undefined {
    if (this.admission.refusal(request, facts)) return 403;
    if (facts.path === '/ws') return undefined;
    if (facts.path !== '/peer') return 404;
    const own = this.parts.services.pcs.self()?.fingerprint.toLowerCase();
    const wanted = facts.url.searchParams.get('to')?.toLowerCase();
    if (own && wanted && wanted !== own) return 421;
    return this.#peers.isFull ? 503 : undefined;
  }

  #accept(socket: WebSocket, facts: RequestFacts): void {
    const { devices, log } = this.parts.services;
    this.#open.set(socket, facts);
    socket.once('close', () => this.#open.delete(socket));
    socket.on('error', (error) => log.debug('client socket error', { error: errorText(error) }));
    answerPings(socket);
    this.#keepAlive.add(socket, facts.local);
    if (facts.path === '/ws') this.clients.accept(socket, facts);
    else
      devices.accept(socketWire(socket, facts.local)).then(
        () => this.#peers.prove(socket),
        () => socket.close(4000, 'handshake failed'),
      );
  }
}

/** One frame per turn of the event loop, so that a client that floods takes turns with the others. */
function endpoint(maxPayload: number): WebSocketServer {
  const settings = { noServer: true, perMessageDeflate: false, clientTracking: false, allowSynchronousEvents: false };
  return new WebSocketServer({ ...settings, autoPong: false, maxPayload });
}

/** One pong at a time: a client that pings and never reads could otherwise queue them without end. */
function answerPings(socket: WebSocket): void {
  let queued = false;
  socket.on('ping', (data) => {
    if (queued) return;
    queued = true;
    socket.pong(data, false, () => {
      queued = false;
    });
  });
}
