import type { WebSocket } from 'ws';
import type { Clock } from '../../common/time/clock.ts';

const silentIntervals = 4;
const lateIntervals = 1.5;

/** Pings its sockets from one timer, and cuts those that have gone silent without closing. */
export class KeepAlive {
  readonly #sockets = new Map<WebSocket, { lastLife: number; beat: boolean }>();
  #timer?: NodeJS.Timeout;
  #lastTick = 0;

  constructor(
    private readonly clock: Clock,
    private readonly onSilent?: (socket: WebSocket, ms: number) => void,
    private readonly intervalMs = 15_000,
  ) {}

  add(socket: WebSocket): void {
    const entry = { lastLife: this.clock.now(), beat: false };
    const alive = () => {
      entry.lastLife = this.clock.now();
    };
    this.#sockets.set(socket, entry);
    socket
      .on('pong', alive)
      .on('message', alive)
      .once('close', () => this.#remove(socket));
    if (this.#timer) return;
    this.#lastTick = entry.lastLife;
    this.#timer = setInterval(() => this.#tick(), this.intervalMs).unref();
  }

  /** A browser hides pings from its page, so a page also gets "{}" with each. */
  page(socket: WebSocket): void {
    const entry = this.#sockets.get(socket);
    if (entry) entry.beat = true;
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
    this.#sockets.clear();
  }

  #remove(socket: WebSocket): void {
    this.#sockets.delete(socket);
    if (this.#sockets.size === 0) this.stop();
  }

  #tick(): void {
    const now = this.clock.now();
    // After the computer slept everybody looks silent: they get one more interval to answer.
    const late = now - this.#lastTick > this.intervalMs * lateIntervals;
    this.#lastTick = now;
    for (const [socket, { lastLife, beat }] of this.#sockets) {
      if (!late && now - lastLife > this.intervalMs * silentIntervals) {
        bestEffort(() => this.onSilent?.(socket, now - lastLife));
        socket.terminate();
        this.#remove(socket);
      } else {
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
