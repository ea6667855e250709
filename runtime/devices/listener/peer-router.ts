import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocket, WebSocketServer } from 'ws';
import { errorText } from '../../../common/errors.ts';
import type { PeerMode } from '../../../common/settings/choices.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { HttpError, refuseSocket, requireMethod, sendHttpError, sendJson } from '../../net/incoming/answers.ts';
import { boundedServer } from '../../net/incoming/bounded-server.ts';
import { HostGuard } from '../../net/incoming/host-guard.ts';
import { handlePairPost, type PairingEndpoint } from '../../net/incoming/pair-post.ts';
import { RateLimiter } from '../../net/incoming/rate-limiter.ts';
import { logPath, type RequestFacts, readRequestFacts } from '../../net/incoming/request-facts.ts';
import type { Services } from '../../services.ts';
import { KeepAlive } from '../keep-alive.ts';
import { markSilent, maxFrameBytes, socketWire } from '../link/link-wire.ts';
import type { PhoneDoor } from '../relay/relay-ways.ts';
import { LinkPlaces } from './link-places.ts';

const maxPeers = 256;
/** Colleagues add devices of their own, and must leave others room. */
const maxOfPerson = 16;
const goodbyeMs = 500;
/** How long the other side may take to close a socket that was closed here. */
const closeMs = 2 * secondMs;
// By name, since the types of `ws` do not know its `closeTimeout`.
const endpointOptions = {
  noServer: true,
  perMessageDeflate: false,
  clientTracking: false,
  // One frame in each round of the event loop, so that a flood lets others have their turn.
  allowSynchronousEvents: false,
  maxPayload: maxFrameBytes + 1024,
  closeTimeout: closeMs,
};
const goingAway = 1001;
const handshakeFailed = 4000;
const paths = ['/peer', '/peer/phone', '/peer/pair', '/.well-known/ostrel'];
const tailnetOnly = 'This PC accepts linked PCs only over its tailnet.';

export interface PeerRouterParts {
  services: Pick<Services, 'clock' | 'log' | 'pcs' | 'devices'>;
  pairing: PairingEndpoint;
  phones: Pick<PhoneDoor, 'acceptDirect'>;
}

/** What other devices may ask of this PC, on every server that the listener opens. */
export class PeerRouter {
  /** With the person whose device it is, when that is proved and not the owner. */
  readonly #peers = new Map<WebSocket, string | undefined>();
  readonly #places = new LinkPlaces(maxPeers);
  readonly #limiter: RateLimiter;
  readonly #guard: HostGuard;
  readonly #keepAlive: KeepAlive;
  readonly #phoneKeepAlive: KeepAlive;
  readonly #endpoint = new WebSocketServer(endpointOptions);
  #isClosed = false;

  constructor(private readonly parts: PeerRouterParts) {
    const { clock, log } = parts.services;
    const onSilent = (what: string) => (socket: WebSocket, ms: number) => {
      markSilent(socket);
      log.info(`${what} socket silent`, { ms });
    };
    this.#limiter = new RateLimiter(30, minuteMs, clock);
    this.#guard = new HostGuard({ clock });
    this.#keepAlive = new KeepAlive(clock, onSilent('peer'));
    this.#phoneKeepAlive = new KeepAlive(clock, onSilent('phone'), 30 * secondMs);
  }

  createServer(mode: PeerMode): Server {
    const { log } = this.parts.services;
    // Unheard, a connection that could not be accepted would end the process.
    const onError = (error: Error) => log.debug('peer listener error', { error: errorText(error) });
    return boundedServer({ headersTimeout: 30_000, requestTimeout: 120_000 })
      .on('request', (request, response) => void this.#route(request, response, mode))
      .on('upgrade', (request, socket, head) => this.#upgrade(request, socket, head, mode))
      .on('clientError', (_, socket) => refuseSocket(socket, 400))
      .on('error', onError);
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    const closed = [...this.#peers.keys()].map((socket) => new Promise((resolve) => socket.once('close', resolve)));
    for (const socket of this.#peers.keys()) socket.close(goingAway, 'server closing');
    await waitAtMost(goodbyeMs, Promise.all(closed));
    for (const socket of this.#peers.keys()) socket.terminate();
    this.#keepAlive.stop();
    this.#phoneKeepAlive.stop();
  }

  async #route(request: IncomingMessage, response: ServerResponse, mode: PeerMode): Promise<void> {
    const { log } = this.parts.services;
    try {
      await this.#answer(request, response, mode);
    } catch (error) {
      if (error instanceof HttpError) {
        const { code, message } = error;
        const isPairing = request.method === 'POST';
        sendHttpError(response, error, isPairing ? { ok: false, error: { code, message } } : undefined);
        return;
      }
      log.error('peer request failed', { path: logPath(request), error: errorText(error) });
      if (response.headersSent) response.destroy();
      else sendHttpError(response, new HttpError(500, 'internal', 'Something went wrong. It was logged.'));
    }
  }

  async #answer(request: IncomingMessage, response: ServerResponse, mode: PeerMode): Promise<void> {
    const { pairing, services } = this.parts;
    const facts = readRequestFacts(request, () => false);
    if (!facts) throw new HttpError(400, 'bad_request', 'Invalid request URL.');
    if (!paths.includes(facts.path)) throw new HttpError(404, 'not_found', 'Not found.');
    const refusal = this.#refusal(request, facts, mode, !['GET', 'HEAD'].includes(request.method ?? ''));
    if (refusal) throw new HttpError(403, 'forbidden', refusal);
    if (facts.path === '/peer/pair')
      return handlePairPost(request, response, facts, { pairing, limiter: this.#limiter, log: services.log });
    if (facts.path !== '/.well-known/ostrel')
      throw new HttpError(426, 'bad_request', 'WebSocket upgrade required.', { Upgrade: 'websocket' });
    requireMethod(request.method, ['GET', 'HEAD']);
    sendJson(response, 200, pairing.wellKnown());
  }

  #refusal({ headers }: IncomingMessage, facts: RequestFacts, mode: PeerMode, changes: boolean): string | undefined {
    if (!this.#guard.allows(headers.host)) return 'Host not allowed.';
    if (changes && !this.#guard.allowsOrigin(headers.origin, headers.host)) return 'Origin not allowed.';
    return mode === 'tailscale' && !facts.secure ? tailnetOnly : undefined;
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer, mode: PeerMode): void {
    socket.on('error', () => socket.destroy());
    const facts = readRequestFacts(request, () => false);
    const status = !facts || this.#isClosed ? 503 : this.#upgradeRefusal(request, facts, mode);
    if (!facts || status) refuseSocket(socket, status ?? 503);
    else
      this.#endpoint.handleUpgrade(request, socket, head, (accepted) => {
        this.#places.add(accepted, socket, facts.remote);
        this.#accept(accepted, facts);
      });
  }

  #upgradeRefusal(request: IncomingMessage, facts: RequestFacts, mode: PeerMode): number | undefined {
    const { log, pcs } = this.parts.services;
    if (facts.path !== '/peer' && facts.path !== '/peer/phone') return 404;
    if (this.#refusal(request, facts, mode, true)) return 403;
    const meant = facts.url.searchParams.get('to')?.toLowerCase();
    if (meant && meant !== pcs.self()?.fingerprint) {
      log.debug('peer dial for another PC refused (another company on this PC?)', { remote: facts.remote });
      return 421;
    }
    return this.#places.isFull ? 503 : undefined;
  }

  #known(socket: WebSocket, personId: string | undefined): void {
    if (!this.#places.prove(socket)) return;
    this.#peers.set(socket, personId);
    const places = [...this.#peers].filter(([, person]) => personId && person === personId);
    if (places.length > maxOfPerson) places[0]?.[0].terminate();
  }

  #accept(socket: WebSocket, { path, remote, local }: RequestFacts): void {
    const { services, phones } = this.parts;
    const isPhone = path === '/peer/phone';
    const what = isPhone ? 'phone' : 'peer';
    let hasSpoken = false;
    socket.once('message', () => {
      hasSpoken = true;
    });
    this.#peers.set(socket, undefined);
    socket.once('close', () => this.#peers.delete(socket));
    socket.on('error', (error) => services.log.debug('peer socket error', { remote, error: errorText(error) }));
    (isPhone ? this.#phoneKeepAlive : this.#keepAlive).add(socket, local);
    const wire = socketWire(socket, local);
    const accepted = isPhone ? phones.acceptDirect(wire) : services.devices.accept(wire);
    accepted.then(
      (deviceId) => {
        this.#known(socket, deviceId && services.pcs.colleagueOf(deviceId));
        if (deviceId) services.log.info(isPhone ? 'phone connected directly' : 'peer connected', { deviceId, remote });
      },
      (error) => {
        // Who dials several addresses at once keeps the first that answers.
        if (!hasSpoken && socket.readyState > WebSocket.OPEN)
          services.log.debug(`${what} socket closed before its handshake (another way won)`, { remote });
        else services.log.info(`${what} handshake failed`, { remote, error: errorText(error) });
        socket.close(handshakeFailed, 'handshake failed');
        this.#places.refuse(socket, remote);
      },
    );
  }
}
