import type { RawData, WebSocket } from 'ws';
import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { errorText } from '../../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import type { PageWelcome } from '../../../../common/page-line.ts';
import type { CallerScope, RpcEvent } from '../../../../common/rpc.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { KeepAlive } from '../../../devices/keep-alive.ts';
import type { Ephemeral } from '../../../devices/link/agreement.ts';
import { isStartsToken } from '../../../devices/web-app/pwa-service.ts';
import { GuestPlaces } from '../../../net/incoming/guest-places.ts';
import type { RequestFacts } from '../../../net/incoming/request-facts.ts';
import type { ExternalAgentAuth } from '../../../org/external/external-agent-auth.ts';
import { runOfProof } from '../../../security/agent-proof.ts';
import { hasOldKey } from '../../../security/start-address.ts';
import type { Services } from '../../../services.ts';
import type { AccessProof, ProvenKey } from '../../../storage/devices/token-rows.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import type { RpcHub } from '../../rpc/rpc-hub.ts';
import { type ConnectionLimits, hasRoomForConnection } from '../connection-limits.ts';
import { withLineFacts } from '../line-facts.ts';
import { RemovalWatch } from '../removal-watch.ts';
import type { TokenChecks, TokenOrigin } from '../token-checks.ts';
import { meetPage, type PageLine, pageLineKey } from './page-line.ts';
import { SocketConnection } from './socket-connection.ts';

const maxBrowserName = 60;
const maxToken = 512;
const noHello = { code: 4400, reason: 'expected hello' };

export interface ClientSocketParts {
  services: Services;
  rpc: RpcHub;
  tokens: TokenChecks;
  externals: ExternalAgentAuth;
  helloTimeoutMs?: number;
}

const places: ConnectionLimits = {
  owner: { each: 64, all: 64 },
  colleague: { each: 12, all: 256 },
  outsider: { each: 2, all: 8 },
};
/** Those that have yet to prove their caller. Strangers could keep everybody out by their number otherwise. */
const awaitingHello = { each: 16, all: 64 };
const maxHelloBytes = 8192;
const defaultHelloTimeoutMs = 10_000;
const revoked = 4403;

/** The sockets of `/ws`. Each proves its caller with its first frames and then becomes a connection of the hub. */
export class ClientSockets {
  /** A socket has no scope until its hello is accepted. */
  readonly #scopes = new Map<WebSocket, CallerScope | undefined>();
  readonly #guests = new GuestPlaces<WebSocket>(awaitingHello, (socket) => {
    this.#scopes.delete(socket);
    socket.terminate();
  });
  readonly #removals: RemovalWatch;
  #key?: Ephemeral;

  constructor(
    private readonly parts: ClientSocketParts,
    private readonly keepAlive: KeepAlive,
  ) {
    this.#removals = new RemovalWatch(parts.externals, parts.services.log, (isRemoved) => {
      for (const [socket, scope] of this.#scopes) if (isRemoved(scope)) socket.close(revoked, 'removed');
    });
  }

  accept(socket: WebSocket, facts: RequestFacts): void {
    const { helloTimeoutMs = defaultHelloTimeoutMs } = this.parts;
    const helloTimer = setTimeout(() => socket.close(4408, 'hello timeout'), helloTimeoutMs).unref();
    this.#guests.add(socket, facts.remote);
    this.#scopes.set(socket, undefined);
    socket.once('close', () => {
      clearTimeout(helloTimer);
      this.#scopes.delete(socket);
    });
    const attach = (outcome: Welcome | Refusal, line?: PageLine) => {
      clearTimeout(helloTimer);
      if ('code' in outcome) socket.close(outcome.code, outcome.reason);
      else if (hasRoomForConnection(outcome.scope, this.#proven(), places)) this.#attach(socket, outcome, line);
      else socket.close(1013, 'too many connections');
    };
    this.#hear(socket, (data, isBinary) => {
      const text = isBinary || !(data instanceof Buffer) || data.length > maxHelloBytes ? undefined : String(data);
      const greeting = asObject(tryParseJson(text ?? ''));
      if (greeting.eph) this.#meetPage(socket, greeting, facts, attach);
      else attach(checkHello(text, facts, this.parts));
    });
  }

  #meetPage(
    socket: WebSocket,
    greeting: JsonObject,
    facts: RequestFacts,
    attach: (outcome: Welcome | Refusal, line?: PageLine) => void,
  ): void {
    const { services, tokens } = this.parts;
    this.#key ??= pageLineKey(services.identity);
    const met = meetPage(this.#key, greeting, (mark) => tokens.hashOfMark(mark));
    if (!met) {
      attach({ code: 4404, reason: 'unknown here' });
      return;
    }
    socket.send(JSON.stringify(met.answer));
    this.#hear(socket, (data) => {
      const said = data instanceof Buffer && data.length <= maxHelloBytes ? met.line.open(data) : undefined;
      if (said === undefined) return attach({ code: 4401, reason: 'unauthorized' });
      const hello = asObject(tryParseJson(said));
      met.line.readsGzip = hello.gzip === true && !facts.loopback;
      const outcome = answerPageHello(hello, met.key, facts, this.parts);
      if ('code' in outcome) return attach(outcome);
      const { scope, welcome } = outcome;
      socket.send(met.line.seal(Buffer.from(JSON.stringify(welcome))));
      if (scope) attach({ scope, client: 'pwa' }, welcome.open ? undefined : met.line);
      else attach({ code: 1000, reason: 'bye' });
    });
  }

  /** The next frame. Nobody has proved anything yet, and what fails here would end the runtime. */
  #hear(socket: WebSocket, listener: (data: RawData, isBinary: boolean) => void): void {
    socket.once('message', (data, isBinary) => {
      if (socket.readyState !== socket.OPEN) return;
      try {
        listener(data, isBinary);
      } catch (error) {
        this.parts.services.log.info('hello not understood', { error: errorText(error) });
        socket.close(4400, 'expected hello');
      }
    });
  }

  closeDevice(deviceId: string): void {
    for (const [socket, scope] of this.#scopes) {
      if (scope && 'deviceId' in scope && scope.deviceId === deviceId) socket.close(revoked, 'revoked');
    }
  }

  stop(): void {
    this.#removals.stop();
  }

  #proven(): CallerScope[] {
    return [...this.#scopes.values()].filter((scope) => scope !== undefined);
  }

  #attach(socket: WebSocket, { scope, client }: Welcome, line?: PageLine): void {
    const { services, rpc } = this.parts;
    this.#guests.leave(socket);
    this.#scopes.set(socket, scope);
    if (scope.kind === 'external') this.#removals.start();
    if (scope.kind === 'owner' && scope.sinceStart) this.#endFormerKey(scope.deviceId);
    if (client === 'pwa') this.#followPage(socket, 'deviceId' in scope ? scope.deviceId : undefined);
    const wantsLineFacts = scope.kind === 'external' || client === 'external';
    const noteSent = scope.kind === 'person' ? this.#followLines(socket, scope.deviceId) : undefined;
    const view = (frame: RpcEvent) => (wantsLineFacts ? withLineFacts(services, scope, frame) : frame);
    try {
      rpc.attach(new SocketConnection(socket, services.log, { view, noteSent, line }), scope);
    } catch (error) {
      services.log.error('rpc attach failed', { error: errorText(error) });
      socket.close(1011, 'internal error');
    }
  }

  #followPage(socket: WebSocket, deviceId: string | undefined): void {
    const { devices, clock, log } = this.parts.services;
    // All that went out before has reached the page by then.
    let answeredAt = clock.now();
    this.keepAlive.page(socket, (trip) => {
      answeredAt = trip.at - trip.ms;
      if (deviceId) devices.samples.add(deviceId, trip);
    });
    if (!deviceId) return;
    const note = (step: () => void) => guarded(log, 'whether a page is open was not noted', step);
    note(() => devices.clients.came(deviceId, socket));
    socket.once('close', () => note(() => devices.clients.went(deviceId, socket, answeredAt)));
  }

  /** The browser's other tabs come back with the new key, and nobody else does. */
  #endFormerKey(deviceId: string | undefined): void {
    for (const [socket, scope] of this.#scopes) {
      if (hasOldKey(scope) && scope?.kind === 'owner' && scope.deviceId === deviceId) socket.close(1012, 'new key');
    }
  }

  /** Whoever wrote to a colleague sees that it has arrived. */
  #followLines(socket: WebSocket, deviceId: string): (frame: RpcEvent) => void {
    const { people, clock, bus, log } = this.parts.services;
    return noteArrivals(socket, clock, (at) =>
      guarded(log, 'the arrival of a line was not noted', () => {
        people.tokens.seen(deviceId, at);
        bus.emit('sync.seen', {});
      }),
    );
  }
}

/**
 * For each new line that goes to a page, `arrived` gets the time at which it went once the page has it: a browser answers a ping
 * behind all that came before. The function that this gives sees every event before it is sent.
 */
function noteArrivals(
  socket: WebSocket,
  clock: Pick<Clock, 'now'>,
  arrived: (at: number) => void,
): (frame: RpcEvent) => void {
  socket.on('pong', (data) => {
    const at = Number(String(data) || Number.NaN);
    if (Number.isFinite(at) && at <= clock.now()) arrived(at);
  });
  return ({ event }) => {
    if (event === 'message.created') setImmediate(() => socket.ping(String(clock.now())));
  };
}

/** Judges what a page says once both sides have proved themselves. Without a scope the line ends with the welcome. */
function answerPageHello(
  { token, wish, name, port, former }: JsonObject,
  key: ProvenKey,
  facts: RequestFacts,
  { services, tokens }: Parts,
): Refusal | { welcome: PageWelcome; scope?: CallerScope } {
  const caller = scopeOfToken(asText(token) || key, true, facts, tokens);
  if ('code' in caller) return caller;
  if (!token) {
    // Whoever took another port of this computer can pass the frames of a page on, and must not read or change any.
    return { scope: caller, welcome: { open: facts.loopback && port === facts.localPort } };
  }
  if (wish === 'whose') {
    const person = caller.kind === 'person' ? services.people.get(caller.personId) : undefined;
    const ofStart = isStartsToken(caller) || undefined;
    return { welcome: dropUndefined({ person: person && { id: person.id, name: person.name }, ofStart }) };
  }
  const browserName = firstChars(asText(name) || 'Browser', maxBrowserName);
  const isKept = services.pwa.addKey(key, caller, browserName, asText(former));
  return isKept ? { welcome: {} } : { code: 4401, reason: 'unauthorized' };
}

interface Parts {
  services: Pick<Services, 'pwa' | 'people'>;
  tokens: TokenChecks;
}

interface Refusal {
  code: number;
  reason: string;
}

interface Welcome {
  scope: CallerScope;
  /** What the client calls itself: "pwa" is the web app, "external" an outside agent. */
  client: unknown;
}

/** Judges the first frame of a program's socket; a binary or over-long one comes as nothing. */
function checkHello(
  text: string | undefined,
  origin: TokenOrigin,
  { services, tokens }: { services: Services; tokens: TokenChecks },
): Welcome | Refusal {
  const hello = tryParseJson(text ?? '');
  if (!isPlainObject(hello)) return noHello;
  const { token, protocol = 1, client, agent, proof } = hello;
  if (typeof token !== 'string' || token === '' || token.length > maxToken) return noHello;
  if (protocol !== 1) return { code: 4400, reason: 'unsupported protocol' };
  if (agent !== undefined && (typeof agent !== 'string' || !/^[\w.:-]{1,128}$/.test(agent))) return noHello;

  const scope = scopeOfToken(token, client === 'pwa', origin, tokens);
  if ('code' in scope) return scope;
  if (agent === undefined) return { scope, client };

  if (scope.kind !== 'owner' || scope.person) return { code: 4400, reason: 'agent only with the owner token' };
  const runId = runOfProof(agent, proof);
  if (!runId) return { code: 4403, reason: 'agent without its proof' };
  if (!attempt(() => isLiveAgentId(services, agent))) return { code: 4403, reason: 'agent gone' };
  return { scope: { kind: 'owner', agentId: agent, runId }, client };
}

/** The caller behind what was shown, or why there is none. */
function scopeOfToken(
  shown: AccessProof,
  isPage: boolean,
  origin: TokenOrigin,
  tokens: TokenChecks,
): CallerScope | Refusal {
  const scope = tokens.bearerScope(shown, origin);
  if (scope === 'revoked') return { code: 4403, reason: 'revoked' };
  if (!scope && isPage && !tokens.isOwnerToken(shown)) return { code: 4404, reason: 'unknown here' };
  // Whoever gets the owner to open a link with an outside agent's token would otherwise sign them out of their own page.
  return !scope || (scope.kind === 'external' && isPage) ? { code: 4401, reason: 'unauthorized' } : scope;
}
