import type { WebSocket } from 'ws';
import type { Clock } from '../../common/time/clock.ts';
import { localAddressGone } from './listener/own-addresses.ts';

const silentIntervals = 4;
const lateIntervals = 1.5;
const running = new Set<KeepAlive>();

interface Trip {
  /** There and back. */
  ms: number;
  at: number;
}

interface Watched {
  lastLife: number;
  /** Of this PC. */
  localAddress?: string;
  beat?: boolean;
  /** Of the ping that waits for its pong. */
  pingAt?: number;
  onTrip?(trip: Trip): void;
}

/** Cuts what hangs on an address that this PC has no more, or it would wait for its silence. Says how many. */
export function cutLostSockets(): number {
  return [...running].reduce((count, keepAlive) => count + keepAlive.cutLost(), 0);
}

/** Pings its sockets from one timer, and cuts those that have gone silent without closing. */
export class KeepAlive {
  readonly #sockets = new Map<WebSocket, Watched>();
  #timer?: NodeJS.Timeout;
  #lastTick = 0;

  constructor(
    private readonly clock: Clock,
    private readonly onSilent?: (socket: WebSocket, ms: number) => void,
    private readonly intervalMs = 15_000,
  ) {}

  add(socket: WebSocket, localAddress?: string): void {
    const entry: Watched = { lastLife: this.clock.now(), localAddress };
    const alive = () => {
      entry.lastLife = this.clock.now();
    };
    this.#sockets.set(socket, entry);
    socket
      .on('pong', (data) => {
        alive();
        // It answers somebody else's ping.
        if (data.length > 0) return;
        const { pingAt, lastLife: at } = entry;
        entry.pingAt = undefined;
        if (pingAt !== undefined) entry.onTrip?.({ ms: at - pingAt, at });
      })
      .on('message', alive)
      .once('close', () => this.#remove(socket));
    if (this.#timer) return;
    this.#lastTick = entry.lastLife;
    this.#timer = setInterval(() => this.#tick(), this.intervalMs).unref();
    running.add(this);
  }

  /** A browser hides pings from its page, so a page also gets "{}" with each. */
  page(socket: WebSocket, onTrip?: Watched['onTrip']): void {
    const entry = this.#sockets.get(socket);
    if (entry) Object.assign(entry, { beat: true, onTrip });
  }

  cutLost(): number {
    const lost = [...this.#sockets].filter(([, { localAddress }]) => localAddressGone(localAddress));
    for (const [socket] of lost) {
      socket.terminate();
      this.#remove(socket);
    }
    return lost.length;
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
    this.#sockets.clear();
    running.delete(this);
  }

  #remove(socket: WebSocket): void {
    this.#sockets.delete(socket);
    if (this.#sockets.size === 0) this.stop();
  }

  #tick(): void {
    const now = this.clock.now();
    // After the computer slept, or its clock was set, everybody looks silent: they get one more interval to answer.
    const late = Math.abs(now - this.#lastTick) > this.intervalMs * lateIntervals;
    this.#lastTick = now;
    for (const [socket, entry] of this.#sockets) {
      const { lastLife, beat } = entry;
      if (!late && Math.abs(now - lastLife) > this.intervalMs * silentIntervals) {
        bestEffort(() => this.onSilent?.(socket, now - lastLife));
        socket.terminate();
        this.#remove(socket);
      } else {
        entry.pingAt = now;
        bestEffort(() => {
          socket.ping();
          if (beat) socket.send('{}');
        });
      }
    }
  }
}

function bestEffort(step: () => void): void {
  try {
    step();
  } catch {
    // One socket's trouble must not keep the others from their ping.
  }
}
