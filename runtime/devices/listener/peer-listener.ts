import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { attempt } from '../../../common/attempt.ts';
import { errorText, systemErrorCode } from '../../../common/errors.ts';
import { isPlainObject } from '../../../common/json.ts';
import type { PeerMode } from '../../../common/settings/choices.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guarded } from '../../../machine/log/log.ts';
import { isPortTaken, openOnFirstFree } from '../../net/incoming/listen.ts';
import type { Services } from '../../services.ts';
import type { PortMapKeeper } from '../router/port-map-keeper.ts';
import { advertisedPeerUrls, globalIpv6Addresses, ipv4Addresses } from './own-addresses.ts';
import type { PeerRouter } from './peer-router.ts';

const defaultPort = 47_812;
const maxAddresses = 8;
const drainMs = 2000;
const remembered = ['http', 'peerFallbackPort'] as const;
/** A port that was given up a moment ago may not be free yet. */
const retryDelays = [0, 50, 250, 1000];

interface Config {
  mode: PeerMode;
  port: number;
}

export interface PeerListenerParts {
  services: Pick<Services, 'kv' | 'clock' | 'log' | 'bus'>;
  router: PeerRouter;
  config(): Config;
  /** Another device is linked, or may come to be. */
  isNeeded(): boolean;
  /** Others can reach this PC from now on. */
  opened(): void;
  /** The addresses to listen on for tests, which stay on this computer. */
  loopback?: () => string[];
  /** Has the router let in devices from outside. */
  portMap?: Pick<PortMapKeeper, 'start' | 'stop' | 'url'>;
}

export interface PeerListenerState extends Partial<Config> {
  status: 'closed' | 'off' | 'open' | 'error';
  mode: PeerMode;
  error?: string;
  addresses: string[];
}

interface Open extends Config {
  key: string;
  /** By the address on which each listens. */
  servers: Map<string, Server>;
}

/** The door for other devices, apart from the one for pages. It is open only while somebody may come. */
export class PeerListener {
  #open?: Open;
  #state: Omit<PeerListenerState, 'addresses'> = { status: 'closed', mode: 'lan' };
  #failedKey?: string;
  #lastPort = 0;
  #holds = 0;
  #updates = Promise.resolve();
  #isClosed = false;
  /** Those that gave up the port may still have connections. */
  readonly #draining = new Map<Server, Promise<unknown>>();
  #stops: (() => void)[] = [];
  readonly #listeners = new Set<(state: PeerListenerState) => void>();

  constructor(private readonly parts: PeerListenerParts) {}

  get port(): number | undefined {
    return this.#open?.port;
  }

  start(): Promise<void> {
    const { bus } = this.parts.services;
    const update = () => void this.update();
    this.#stops = [bus.on('device.upserted', update), bus.on('settings.updated', update)];
    return this.update();
  }

  /** `again` also tries what has failed before. */
  update(again = false): Promise<void> {
    this.#updates = this.#updates
      .then(() => this.#update(again))
      .catch((error) => this.parts.services.log.error('peer listener update failed', { error: errorText(error) }));
    return this.#updates;
  }

  /** Keeps the door open; gives the release. */
  async hold(): Promise<() => void> {
    this.#holds++;
    await this.update(true);
    let isHeld = true;
    return () => {
      if (isHeld) this.#holds--;
      isHeld = false;
      void this.update();
    };
  }

  addresses(): string[] {
    const { loopback, portMap } = this.parts;
    if (!this.#open) return [];
    const { port, mode } = this.#open;
    const near = loopback ? [`http://127.0.0.1:${port}`] : advertisedPeerUrls(port, mode === 'off' ? 'lan' : mode);
    // Last: PCs of one network would link through the router otherwise.
    const outside = portMap?.url;
    return outside ? [...near.slice(0, maxAddresses - 1), outside] : near;
  }

  state(): PeerListenerState {
    return { ...this.#state, addresses: this.addresses() };
  }

  onChange(listener: (state: PeerListenerState) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  announce(): void {
    const { log } = this.parts.services;
    for (const listener of [...this.#listeners])
      guarded(log, 'peer listener change hook failed', () => listener(this.state()));
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    for (const stop of this.#stops) stop();
    await this.#updates;
    const drained = this.#stopListening();
    await this.parts.router.close();
    for (const server of this.#draining.keys()) server.closeAllConnections();
    await waitAtMost(drainMs, drained);
  }

  async #update(again: boolean): Promise<void> {
    if (this.#isClosed) return;
    const { mode, port } = this.#config();
    const isNeeded = mode !== 'off' && (this.#holds > 0 || (attempt(() => this.parts.isNeeded()) ?? false));
    const hosts = isNeeded ? this.#hosts(mode) : [];
    const key = [mode, port, mode === 'tailscale' ? hosts.toSorted().join() : ''].join(':');
    if (this.#open && (!isNeeded || this.#open.key !== key)) void this.#stopListening();
    if (!isNeeded) {
      this.#failedKey = undefined;
      return this.#setState({ status: mode === 'off' ? 'off' : 'closed', mode });
    }
    if (!again && (this.#open || this.#failedKey === key)) return;
    if (this.#open) await this.#listenToo(hosts, this.#open);
    else await this.#listen(hosts, { mode, port, key });
  }

  async #listen(hosts: string[], { mode, port, key }: Config & { key: string }): Promise<void> {
    const { log } = this.parts.services;
    try {
      const [first] = hosts;
      if (!first) throw Object.assign(new Error('No tailnet address.'), { code: 'NO_TAILNET' });
      const bound = await this.#bindFirst(first, port, mode);
      this.#open = { mode, port: bound.port, key, servers: new Map([[first, bound.server]]) };
      await this.#listenToo(hosts, this.#open);
      this.#lastPort = bound.port;
      this.#failedKey = undefined;
      if (port > 0 && bound.port !== port)
        log.warn('peer port busy; using another port', { configured: port, port: bound.port });
      log.info('peer listener open', { hosts, port: bound.port });
      this.#setState({ status: 'open', mode, port: bound.port });
      if (mode === 'lan') this.parts.portMap?.start(bound.port);
      guarded(log, 'peer listener open hook failed', () => this.parts.opened());
    } catch (error) {
      log.warn('peer listener could not open', { port, code: codeOf(error) });
      this.#failedKey = key;
      this.#setState({ status: 'error', mode, error: codeOf(error) });
    }
  }

  /** An app that starts with the PC is there before its network, and other devices are told of each address that comes. */
  async #listenToo(hosts: string[], { servers, port, mode }: Open): Promise<void> {
    for (const host of hosts.filter((host) => !servers.has(host))) {
      try {
        servers.set(host, (await this.#tryBind(host, port, mode)).server);
      } catch (error) {
        this.parts.services.log.warn('peer listener skipped an address', { host, code: codeOf(error) });
      }
    }
  }

  async #bindFirst(host: string, configured: number, mode: PeerMode): Promise<{ server: Server; port: number }> {
    const { kv, clock } = this.parts.services;
    const fallback = fallbackPort(kv.get(...remembered), configured);
    const ports = new Set([fallback ?? configured, configured, 0]);
    const bound = await openOnFirstFree(ports, (port) => this.#tryBind(host, port, mode));
    if (configured > 0 && ![configured, fallback].includes(bound.port))
      kv.set(...remembered, { port: bound.port, configured }, clock.now());
    return bound;
  }

  async #tryBind(host: string, port: number, mode: PeerMode): Promise<{ server: Server; port: number }> {
    let failure: unknown;
    for (const delay of port > 0 && port === this.#lastPort ? retryDelays : [0]) {
      if (delay > 0) await sleep(delay, undefined, { ref: false });
      const server = this.parts.router.createServer(mode);
      try {
        await once(server.listen({ port, host, ipv6Only: host === '::' }), 'listening');
        return { server, port: (server.address() as AddressInfo).port };
      } catch (error) {
        server.close();
        if (!isPortTaken(error)) throw error;
        failure = error;
      }
    }
    throw failure;
  }

  #stopListening(): Promise<unknown> {
    const { servers = new Map<string, Server>(), port } = this.#open ?? {};
    if (this.#open) this.parts.services.log.info('peer listener closed', { port });
    this.#open = undefined;
    for (const server of servers.values()) {
      const closed = new Promise((resolve) => server.close(resolve));
      this.#draining.set(
        server,
        closed.then(() => this.#draining.delete(server)),
      );
    }
    return Promise.all([...this.#draining.values(), this.parts.portMap?.stop()]);
  }

  #hosts(mode: PeerMode): string[] {
    if (this.parts.loopback) return this.parts.loopback();
    if (mode === 'tailscale') return ipv4Addresses().tailnet;
    return globalIpv6Addresses().length > 0 ? ['0.0.0.0', '::'] : ['0.0.0.0'];
  }

  #config(): Config {
    const { mode, port } = attempt(() => this.parts.config()) ?? { mode: 'off' as const, port: defaultPort };
    return { mode, port: port === 0 || isPort(port) ? port : defaultPort };
  }

  #setState(state: Omit<PeerListenerState, 'addresses'>): void {
    const isNews = JSON.stringify(state) !== JSON.stringify(this.#state);
    this.#state = state;
    if (isNews) this.announce();
  }
}

/** The port taken in place of a busy one. An older version kept its number alone. */
function fallbackPort(stored: unknown, configured: number): number | undefined {
  const { port, configured: busy } = isPlainObject(stored) ? stored : { port: stored, configured: defaultPort };
  return busy === configured && isPort(port) ? port : undefined;
}

function isPort(port: unknown): port is number {
  return Number.isInteger(port) && Number(port) >= 1 && Number(port) <= 65_535;
}

function codeOf(error: unknown): string {
  return systemErrorCode(error) ?? 'UNKNOWN';
}
