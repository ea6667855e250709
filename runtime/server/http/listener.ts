import type { Server } from 'node:http';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { guarded } from '../../../machine/log/log.ts';
import { type Bound, listenAgain, listenOnFirstFree } from '../../net/incoming/listen.ts';
import type { Services } from '../../services.ts';

export const defaultPort = 47811;

export interface Address {
  host: string;
  port: number;
}

/** The listening socket. Its port is chosen once; its host follows the settings. */
export class Listener {
  #current?: Bound;
  #address?: Address;
  /** Servers that gave up the port and still have connections. */
  readonly #draining = new Map<Server, Promise<void>>();
  #closed = false;

  constructor(
    private readonly services: Services,
    private readonly makeServer: () => Server,
  ) {}

  get port(): number {
    return this.#address?.port ?? 0;
  }

  /** Phones keep the address they were paired with, so a port taken in place of a busy one is remembered. */
  async start({ host, port: configured }: Address): Promise<Address> {
    const { log, kv, clock } = this.services;
    const remembered = configured > 0 ? this.#rememberedPort() : undefined;
    const preferred = configured === defaultPort ? [remembered, configured] : [configured, remembered];
    const ports = new Set([...preferred.filter((port) => port !== undefined), 0]);
    const bound = await listenOnFirstFree(this.makeServer, host, ports);
    const { port } = bound;
    if (!this.#adopt(bound)) throw new OstrelError('unavailable', 'The HTTP server was closed while starting.');
    if (configured > 0 && port !== configured) {
      log.warn('configured port busy; using another port', { configured, port });
      guarded(log, 'fallback port not remembered', () => kv.set('http', 'fallbackPort', port, clock.now()));
    }
    log.info('http server listening', { host, port });
    return { host, port };
  }

  /** Falls back to the old host when the new one cannot be had. Gives the host it listens on after a move. */
  async moveTo(host: string): Promise<string | undefined> {
    if (this.#closed || !this.#address || this.#current?.host === host) return undefined;
    const { log } = this.services;
    const { host: oldHost, port } = this.#address;
    this.#drainCurrent();
    const bound = await listenAgain(this.makeServer, [...new Set([host, oldHost])], port, () => this.#closed);
    if (bound && this.#adopt(bound)) {
      log.info('http server rebound', { host: bound.host, port });
      return bound.host;
    }
    if (!this.#closed) log.error('http server could not listen again', { host, port });
    return undefined;
  }

  /** From now on no start or move takes a port. */
  retire(): void {
    this.#closed = true;
  }

  /** Cuts every connection. */
  async close(): Promise<void> {
    this.#drainCurrent();
    for (const server of this.#draining.keys()) server.closeAllConnections();
    await Promise.all(this.#draining.values());
  }

  #adopt(bound: Bound): boolean {
    this.#current = bound;
    if (this.#closed) return false;
    this.#address = { host: bound.host, port: bound.port };
    // Without a listener, a failed accept (no file handles left, say) would end the process.
    bound.server.on('error', (error) => this.services.log.error('http server error', { error: errorText(error) }));
    return true;
  }

  #drainCurrent(): void {
    if (!this.#current) return;
    const { server, close } = this.#current;
    this.#current = undefined;
    this.#draining.set(
      server,
      close().then(() => void this.#draining.delete(server)),
    );
  }

  #rememberedPort(): number | undefined {
    const port = this.services.kv.get('http', 'fallbackPort');
    return typeof port === 'number' && Number.isInteger(port) && port >= 1 && port <= 65535 ? port : undefined;
  }
}
