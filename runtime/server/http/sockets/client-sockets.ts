import type { WebSocket } from 'ws';
import { errorText } from '../../../../common/errors.ts';
import type { CallerScope, RpcEvent } from '../../../../common/rpc.ts';
import type { KeepAlive } from '../../../devices/keep-alive.ts';
import type { ExternalAgentAuth } from '../../../org/external/external-agent-auth.ts';
import type { Services } from '../../../services.ts';
import type { RpcHub } from '../../rpc/rpc-hub.ts';
import { withLineFacts } from '../line-facts.ts';
import { RemovalWatch } from '../removal-watch.ts';
import type { TokenChecks, TokenOrigin } from '../token-checks.ts';
import { checkHello, type Welcome } from './hello.ts';
import { SocketConnection } from './socket-connection.ts';

export interface ClientSocketParts {
  services: Services;
  rpc: RpcHub;
  tokens: TokenChecks;
  externals: ExternalAgentAuth;
  helloTimeoutMs?: number;
}

const maxSockets = 64;
const maxAwaitingHello = 16;
const maxHelloBytes = 8192;
const maxOutsiders = 8;
const maxPerOutsider = 2;
const defaultHelloTimeoutMs = 10_000;
const revoked = 4403;

/** The sockets of `/ws`. Each proves its caller with its first frame and then becomes a connection of the hub. */
export class ClientSockets {
  /** A socket has no scope until its hello is accepted. */
  readonly #scopes = new Map<WebSocket, CallerScope | undefined>();
  readonly #removals: RemovalWatch;

  constructor(
    private readonly parts: ClientSocketParts,
    private readonly keepAlive: KeepAlive,
  ) {
    this.#removals = new RemovalWatch(parts.externals, parts.services.log, (isRemoved) => {
      for (const [socket, scope] of this.#scopes) if (isRemoved(scope)) socket.close(revoked, 'removed');
    });
  }

  hasRoom(): boolean {
    return [...this.#scopes.values()].filter(Boolean).length < maxSockets;
  }

  accept(socket: WebSocket, origin: TokenOrigin): void {
    const { helloTimeoutMs = defaultHelloTimeoutMs } = this.parts;
    const helloTimer = setTimeout(() => socket.close(4408, 'hello timeout'), helloTimeoutMs).unref();
    this.#makeHelloPlace();
    this.#scopes.set(socket, undefined);
    socket.once('close', () => {
      clearTimeout(helloTimer);
      this.#scopes.delete(socket);
    });
    socket.once('message', (data, isBinary) => {
      clearTimeout(helloTimer);
      if (socket.readyState !== socket.OPEN) return;
      const outcome = checkHello(
        isBinary || !(data instanceof Buffer) || data.length > maxHelloBytes ? undefined : String(data),
        origin,
        this.parts,
      );
      if ('code' in outcome) socket.close(outcome.code, outcome.reason);
      else if (this.#hasRoomFor(outcome.scope)) this.#attach(socket, outcome);
      else socket.close(1013, 'too many connections');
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

  /** The socket that has been silent longest gives way, or strangers could keep everybody out by saying nothing. */
  #makeHelloPlace(): void {
    const awaiting = [...this.#scopes].flatMap(([socket, scope]) => (scope ? [] : [socket]));
    for (const socket of awaiting.slice(0, 1 - maxAwaitingHello)) {
      this.#scopes.delete(socket);
      socket.terminate();
    }
  }

  #hasRoomFor(asker: CallerScope): boolean {
    if (!this.hasRoom()) return false;
    if (asker.kind !== 'external') return true;
    const outsiders = [...this.#scopes.values()].filter((scope) => scope?.kind === 'external');
    const own = outsiders.filter(({ memberId }) => memberId === asker.memberId);
    return outsiders.length < maxOutsiders && own.length < maxPerOutsider;
  }

  #attach(socket: WebSocket, { scope, client }: Welcome): void {
    const { services, rpc } = this.parts;
    this.#scopes.set(socket, scope);
    if (scope.kind === 'external') this.#removals.start();
    const onTrip: Parameters<KeepAlive['page']>[1] = (trip) =>
      'deviceId' in scope && scope.deviceId && services.devices.samples.add(scope.deviceId, trip);
    if (client === 'pwa') this.keepAlive.page(socket, onTrip);
    const wantsLineFacts = scope.kind === 'external' || client === 'external';
    const view = (frame: RpcEvent) => (wantsLineFacts ? withLineFacts(services, scope, frame) : frame);
    try {
      rpc.attach(new SocketConnection(socket, services.log, view), scope);
    } catch (error) {
      services.log.error('rpc attach failed', { error: errorText(error) });
      socket.close(1011, 'internal error');
    }
  }
}
