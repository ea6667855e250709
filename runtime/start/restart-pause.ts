import type { Log } from '../../machine/log/log.ts';

interface RestartPauseDeps {
  ms?: number;
  stop(): Promise<void>;
  start(): void;
  /** The restart that was announced is not coming. */
  dropped(reason?: string): void;
  log: Log;
}

/** Holds agent work while the updater restarts the app, and lets it go on by itself when no restart follows. */
export class RestartPause {
  #timer?: NodeJS.Timeout;
  #paused = false;
  #closed = false;

  constructor(private readonly deps: RestartPauseDeps) {}

  get active(): boolean {
    return this.#paused;
  }

  async pause(): Promise<void> {
    if (this.#closed) return;
    const { ms = 120_000, log } = this.deps;
    clearTimeout(this.#timer);
    this.#paused = true;
    this.#timer = setTimeout(() => this.end('expired'), ms).unref();
    log.info('restart pause started: agent work stops for the restart, back by itself if none follows', { ms });
    await this.deps.stop();
  }

  end(why: 'expired' | 'cancel', reason?: string): void {
    if (this.#closed) return;
    clearTimeout(this.#timer);
    this.deps.dropped(reason);
    if (!this.#paused) return;
    this.#paused = false;
    this.deps.start();
    const message =
      why === 'expired'
        ? 'restart pause ended: no restart came, agent work resumed'
        : 'restart pause cancelled, agent work resumed';
    this.deps.log.info(message, { why });
  }

  close(): void {
    this.#closed = true;
    this.#paused = false;
    clearTimeout(this.#timer);
  }
}
