import type { Port } from '../../../common/desktop/port.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { ShellPage } from '../../platform/shell.ts';

interface Options {
  /** The page became ready for a restart, or is so no more. */
  onReadyChange(): void;
  onLoaded(): void;
  timers?: Timers;
}

const maxQueued = 20;

/** The way to the main window's page, whether it is there or not. */
export class WindowChannel {
  readonly #timers: Timers;
  readonly #acks = new Map<number, (ok: boolean) => void>();
  #page?: ShellPage;
  #loaded = false;
  #ready = false;
  #lastRequest = 0;
  #queued: [channel: string, ...args: unknown[]][] = [];

  constructor(private readonly options: Options) {
    this.#timers = options.timers ?? unrefTimers;
  }

  get pageId(): number | undefined {
    return this.#page?.id;
  }

  get isLoaded(): boolean {
    return this.#loaded;
  }

  /** Where there is no page, nothing in it can be lost. */
  get pageReady(): boolean {
    return !this.#page || (this.#loaded && this.#ready);
  }

  attach(page: ShellPage): void {
    this.detach();
    this.#page = page;
  }

  detach(): void {
    const had = this.#page !== undefined;
    this.#page = undefined;
    this.#loaded = false;
    this.#ready = false;
    if (had) this.options.onReadyChange();
    for (const settle of [...this.#acks.values()]) settle(true);
  }

  loading(): void {
    this.#loaded = false;
    this.setReady(false);
  }

  finishedLoading(): void {
    if (!this.#page) return;
    this.#loaded = true;
    const queued = this.#queued.splice(0);
    this.options.onLoaded();
    for (const [channel, ...args] of queued) this.send(channel, ...args);
  }

  setReady(ready: boolean): void {
    const now = ready && this.#page !== undefined;
    if (now === this.#ready) return;
    this.#ready = now;
    this.options.onReadyChange();
  }

  send(channel: string, ...args: unknown[]): void {
    this.#page?.send(channel, args);
  }

  /** Gives the page a port of its own. */
  sendPort(channel: string, port: Port): void {
    this.#page?.send(channel, [null], port);
  }

  sendWhenLoaded(channel: string, ...args: unknown[]): void {
    if (this.#loaded) this.send(channel, ...args);
    else this.#queued = [...this.#queued, [channel, ...args] as [string, ...unknown[]]].slice(-maxQueued);
  }

  /** Lets the page save what it holds. False when it could not, or did not say so in time. */
  prepareRestart(limitMs: number): Promise<boolean> {
    if (!this.#loaded) return Promise.resolve(true);
    const id = ++this.#lastRequest;
    return new Promise((resolve) => {
      const settle = (ok: boolean) => {
        this.#acks.delete(id);
        this.#timers.clear(timer);
        resolve(ok);
      };
      const timer = this.#timers.set(() => settle(false), limitMs);
      this.#acks.set(id, settle);
      this.send('app:prepare-restart', id);
    });
  }

  ack(id: unknown, ok: unknown): void {
    this.#acks.get(Number(id))?.(ok === true);
  }
}
