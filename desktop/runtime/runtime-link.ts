import type { RuntimeStatus } from '../../common/desktop/desktop-api.ts';
import type { Port } from '../../common/desktop/port.ts';
import type {
  DesktopEvents,
  DesktopPowerEvent,
  LastingMessage,
  ShutdownReason,
  SideMessage,
} from '../../common/desktop/port-messages.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import { RuntimeClient } from './runtime-client.ts';
import type { RuntimeHost } from './runtime-host.ts';

const againMs = 200;

interface LinkOptions {
  portWaitMs?: number;
  timers?: Timers;
}

/** What the rest of the desktop process has of the runtime. */
export class RuntimeLink {
  readonly rpc: RuntimeClient;
  readonly #timers: Timers;
  readonly #portWaitMs: number;
  readonly #listeners = new Set<(status: RuntimeStatus) => void>();
  readonly #waiters = new Set<(port: Port | undefined) => void>();
  #host?: RuntimeHost;
  #port?: Port;
  #status: RuntimeStatus = { state: 'starting' };

  constructor({ portWaitMs = minuteMs, timers = unrefTimers }: LinkOptions = {}) {
    this.#portWaitMs = portWaitMs;
    this.#timers = timers;
    this.rpc = new RuntimeClient({ timers });
  }

  /** The host's `onStatus` is `handleStatus`. */
  bind(host: RuntimeHost): void {
    this.#host = host;
  }

  get status(): RuntimeStatus {
    return { ...this.#status };
  }

  get isUp(): boolean {
    return this.#status.state === 'up';
  }

  onChange(listener: (status: RuntimeStatus) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  readonly handleStatus = (status: RuntimeStatus): void => {
    this.#status = status;
    if (status.state === 'up') {
      this.#connect();
      this.#settle(() => this.#host?.connect('desktop'));
    } else if (status.state !== 'starting') this.rpc.detach();
    if (status.state === 'stopped') this.#settle(() => undefined);
    for (const listener of [...this.#listeners]) {
      try {
        listener({ ...status });
      } catch {
        // One listener's failure is not the others'.
      }
    }
  };

  /** A port on which the window's page speaks for the person. Nothing when the runtime does not come up in time. */
  async desktopPort(): Promise<Port | undefined> {
    const { state } = this.#status;
    if (!this.#host || state === 'stopped') return undefined;
    const port = state === 'restarting' ? undefined : this.#host.connect('desktop');
    if (port) return port;
    return new Promise((resolve) => {
      const settle = (given: Port | undefined) => {
        this.#timers.clear(timer);
        this.#waiters.delete(settle);
        resolve(given);
      };
      const timer = this.#timers.set(() => settle(undefined), this.#portWaitMs);
      this.#waiters.add(settle);
    });
  }

  power(event: DesktopPowerEvent): void {
    this.#host?.send({ type: 'power', event });
  }

  event<Name extends keyof DesktopEvents>(event: Name, data: DesktopEvents[Name]): void {
    this.#host?.send({ type: 'event', event, data } as LastingMessage);
  }

  tell(message: SideMessage): void {
    this.#host?.tell(message);
  }

  start(): void {
    this.#host?.start();
  }

  async stop(reason?: ShutdownReason): Promise<void> {
    await this.#host?.stop(reason);
  }

  /** A runtime that goes on may drop its clients: after ids have changed, whatever they hold is out of date. */
  #connect(): void {
    const port = this.#host?.connect('main');
    this.#port = port;
    if (!port) return;
    this.rpc.attach(port);
    const again = () => {
      if (this.#port === port && this.#host?.isUp) this.handleStatus(this.status);
    };
    port.onClose(() => void (this.#port === port && this.#timers.set(again, againMs)));
  }

  #settle(port: () => Port | undefined): void {
    for (const settle of [...this.#waiters]) settle(port());
  }
}
