import { WebSocket } from 'ws';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import type { RelayState } from '../../../common/devices/relay-state.ts';
import { systemErrorCode } from '../../../common/errors.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { localAddressGone } from '../listener/own-addresses.ts';

const maxMessageBytes = 70 * 1024;
const openMs = 10 * secondMs;
const silentMs = minuteMs;
const probeMs = 5 * secondMs;
/** A server that asks on and on, and takes no answer, would fill this PC's memory. */
const maxBufferedBytes = 32 * 1024 * 1024;
const refusedCode = 4000;
/** The server wants to be left alone for a while. */
const laterCode = 4009;
const laterAttempt = 4;
const unreachable = 'The meeting server is not reachable';

interface Handlers {
  message(data: Buffer, isBinary: boolean): void;
  /** Nothing that went through the connection lives on. */
  dropped(): void;
  /** The status. */
  changed(): void;
}

/** Keeps one socket to the meeting server, and opens the next when it breaks. */
export class RelayConnection {
  status: RelayState['status'] = 'off';
  url?: string;
  error?: string;
  #socket?: WebSocket;
  #localAddress?: string;
  /** Failed since the last success. */
  #failures = 0;
  #stopped = false;
  #retry?: unknown;
  #watchdog?: unknown;
  #probe?: unknown;

  constructor(
    private readonly timers: Timers,
    private readonly handlers: Handlers,
  ) {}

  get isReady(): boolean {
    return this.status === 'connected';
  }

  get bufferedBytes(): number {
    return this.#socket?.bufferedAmount ?? 0;
  }

  configure(url: string | undefined): void {
    if (this.#stopped || url === this.url) return;
    this.url = url;
    this.#failures = 0;
    this.error = undefined;
    this.#leave(url ? 'connecting' : 'off');
    this.#connect();
  }

  stop(): void {
    this.#stopped = true;
    this.url = undefined;
    this.#leave('off');
  }

  /** The server has let this device in. */
  ready(): void {
    this.#failures = 0;
    this.error = undefined;
    this.#setStatus('connected');
  }

  send(data: string | Uint8Array, left?: () => void): void {
    if (this.bufferedBytes > maxBufferedBytes) this.cut();
    else if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(data, left);
  }

  /** The next socket opens as after any other loss. */
  cut(): void {
    this.#socket?.terminate();
  }

  /** Sees now, not at the next silence, whether the server is still there. */
  nudge(): void {
    if (!this.url || this.#stopped) return;
    if (!this.#socket) {
      this.timers.clear(this.#retry);
      this.#connect();
    } else if (this.isReady && this.#probe === undefined) {
      this.#probe = this.timers.set(() => this.cut(), probeMs);
      this.#socket.ping();
    }
  }

  networkChanged(): void {
    if (this.#socket && localAddressGone(this.#localAddress)) this.cut();
    else this.nudge();
  }

  #connect(): void {
    if (!this.url || this.#socket || this.#stopped) return;
    this.#setStatus('connecting');
    try {
      this.#listen(this.#newSocket(this.url));
    } catch (error) {
      this.error = unreachableText(error);
      this.#retryLater();
    }
  }

  #newSocket(url: string): WebSocket {
    return new WebSocket(url, {
      handshakeTimeout: openMs,
      maxPayload: maxMessageBytes,
      perMessageDeflate: false,
      followRedirects: false,
      // Each message gets a round of its own, so that a flood lets others have their turn.
      allowSynchronousEvents: false,
    });
  }

  #listen(socket: WebSocket): void {
    this.#socket = socket;
    this.#localAddress = undefined;
    this.#watch();
    const isCurrent = () => this.#socket === socket;
    socket
      .on('upgrade', ({ socket: { localAddress } }) => {
        if (isCurrent()) this.#localAddress = localAddress;
      })
      .on('message', (data, isBinary) => {
        if (!isCurrent()) return;
        this.#watch();
        this.handlers.message(data as Buffer, isBinary);
      })
      .on('ping', () => {
        if (!isCurrent()) return;
        this.#watch();
        if (this.bufferedBytes > maxBufferedBytes) this.cut();
      })
      .on('pong', () => {
        if (isCurrent()) this.#endProbe();
      })
      .on('error', (error) => {
        if (isCurrent() && !this.isReady) this.error = unreachableText(error);
      })
      .on('close', (code) => {
        if (isCurrent()) this.#closed(code);
      });
  }

  #closed(code: number): void {
    if (code === refusedCode) this.error = 'The meeting server refused this PC';
    else if (this.isReady) this.error = 'Connection to the meeting server lost';
    else this.error ??= unreachable;
    if (code === laterCode) this.#failures = Math.max(this.#failures, laterAttempt);
    this.#retryLater();
  }

  #retryLater(): void {
    this.#failures++;
    const delay = backoffDelay(this.#failures, backoffTable.link) * (0.8 + 0.4 * Math.random());
    this.#retry = this.timers.set(() => this.#connect(), Math.round(delay));
    this.#leave('error', false);
  }

  /** Whoever hears of the loss finds the new status. */
  #leave(status: RelayState['status'], forGood = true): void {
    const socket = this.#socket;
    this.#socket = undefined;
    if (forGood) this.timers.clear(this.#retry);
    this.timers.clear(this.#watchdog);
    this.#endProbe();
    this.status = status;
    this.handlers.dropped();
    this.handlers.changed();
    socket?.terminate();
  }

  #watch(): void {
    this.timers.clear(this.#watchdog);
    this.#watchdog = this.timers.set(() => this.cut(), silentMs);
  }

  #endProbe(): void {
    this.timers.clear(this.#probe);
    this.#probe = undefined;
  }

  #setStatus(status: RelayState['status']): void {
    if (this.status === status) return;
    this.status = status;
    this.handlers.changed();
  }
}

function unreachableText(error: unknown): string {
  const code = systemErrorCode(error);
  return code && /^E[A-Z]+$/.test(code) ? `${unreachable} (${code})` : unreachable;
}
