import { connect, createServer, type Server, type Socket } from 'node:net';
import { errorText, systemErrorCode } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { takeBubbleFileLock } from './bubble-file-lock.ts';
import { type BubbleLock, type BubbleLockOptions, codeOf, heldElsewhere, heldHere } from './lock-options.ts';

const holderGoneMs = 150;
const nobodyAnswersMs = 4 * holderGoneMs;
const inFrontByte = 1;

/** Of the person's companies, one shows the bubble: who holds the lock. The others take over the moment it lets go. */
export function takeBubbleLock(options: BubbleLockOptions): BubbleLock {
  return options.address.startsWith('/') ? takeBubbleFileLock(options) : new SocketLock(options);
}

/** Held by listening at an address, and waited for by a connection to whoever does. */
class SocketLock implements BubbleLock {
  owned = false;
  readonly #timers: Timers;
  readonly #retryMs: number;
  readonly #waiting = new Set<Socket>();
  /** Of those that wait, the companies in whose window the person is. */
  readonly #inFront = new Set<Socket>();
  #isInFront = false;
  #server?: Server;
  #holder?: Socket;
  #timer: unknown;
  #disposed = false;

  constructor(private readonly options: BubbleLockOptions) {
    this.#timers = options.timers ?? unrefTimers;
    this.#retryMs = options.retryMs ?? 15 * secondMs;
    this.#try();
  }

  setInFront(inFront: boolean): void {
    if (inFront === this.#isInFront) return;
    this.#isInFront = inFront;
    this.#tellHolder();
  }

  dispose(): void {
    this.#disposed = true;
    this.#timers.clear(this.#timer);
    this.#holder?.destroy();
    this.#letGo();
  }

  #try(): void {
    if (this.#disposed || this.owned || this.#server || this.#holder) return;
    const server = createServer((socket) => {
      // It came while the lock was let go.
      if (this.#server !== server) {
        socket.destroy();
        return;
      }
      this.#waiting.add(socket);
      socket.on('error', () => {});
      socket.on('data', (told) => this.#hear(socket, told.at(-1) === inFrontByte));
      socket.once('close', () => {
        this.#waiting.delete(socket);
        this.#hear(socket, false);
      });
      socket.unref();
    });
    this.#server = server;
    server.on('error', (error) => this.#failed(error));
    server.listen(this.options.address, () => void this.#own());
    server.unref();
  }

  async #own(): Promise<void> {
    const { log, onOwn } = this.options;
    if (this.#disposed) return;
    this.owned = true;
    log(heldHere);
    try {
      await onOwn();
    } catch (error) {
      log(`bubble not opened, lock let go: ${errorText(error) || 'error'}`);
      this.#letGo();
      this.#later(this.#retryMs);
    }
  }

  #failed(error: Error): void {
    if (this.owned) {
      this.options.log(`bubble lock: ${codeOf(error)}`);
      return;
    }
    this.#server = undefined;
    if (systemErrorCode(error) === 'EADDRINUSE') {
      this.#waitForHolder();
      return;
    }
    this.options.log(`bubble lock not taken: ${codeOf(error)}`);
    this.#later(this.#retryMs);
  }

  #waitForHolder(): void {
    if (this.#disposed) return;
    let waitMs = this.#retryMs;
    const holder = connect(this.options.address);
    this.#holder = holder;
    holder.unref();
    holder.resume();
    holder.once('connect', () => {
      waitMs = holderGoneMs;
      this.options.log(heldElsewhere);
      this.#tellHolder();
    });
    holder.on('error', (error) => {
      const isNobody = ['ECONNREFUSED', 'ECONNRESET', 'ENOENT'].includes(systemErrorCode(error) ?? '');
      if (isNobody && waitMs !== holderGoneMs) waitMs = nobodyAnswersMs;
    });
    holder.once('close', () => {
      this.#holder = undefined;
      this.#later(waitMs);
    });
  }

  /** A holder of an older version reads nothing. */
  #tellHolder(): void {
    this.#holder?.write(Uint8Array.of(this.#isInFront ? inFrontByte : 0));
  }

  #hear(from: Socket, inFront: boolean): void {
    const before = this.#inFront.size > 0;
    if (inFront) this.#inFront.add(from);
    else this.#inFront.delete(from);
    const now = this.#inFront.size > 0;
    if (now !== before) this.options.onOtherInFront?.(now);
  }

  #letGo(): void {
    for (const socket of this.#waiting) socket.destroy();
    this.#server?.close();
    this.#server = undefined;
    this.owned = false;
  }

  #later(ms: number): void {
    if (this.#disposed) return;
    this.#timers.clear(this.#timer);
    this.#timer = this.#timers.set(() => this.#try(), ms);
  }
}
