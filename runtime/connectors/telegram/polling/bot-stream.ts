import type { TelegramUpdate } from '../api/read-update.ts';
import { type PollerOptions, type PollState, TelegramPoller } from './telegram-poller.ts';

export interface StreamOptions extends Pick<PollerOptions, 'api' | 'clock' | 'log' | 'sleep'> {
  onUpdates(stream: BotStream, updates: TelegramUpdate[]): Promise<void>;
  onOffset(stream: BotStream, offset: number): void;
  onState(stream: BotStream): void;
}

/** One bot, for all bridges that use it. Its token stands in memory only. */
export class BotStream {
  /** The ids of its bridges. */
  readonly bridges = new Set<string>();
  token = '';
  state: PollState = { status: 'connecting' };
  #poller?: TelegramPoller;

  constructor(private readonly options: StreamOptions) {}

  /** The next update it will ask for. */
  get offset(): number | undefined {
    return this.#poller?.offset;
  }

  /** Goes on with another token where the old one's reader stopped. A reader that still works is left alone. */
  read(token: string, offset?: number): void {
    if (token === this.token && !this.state.final) return;
    const { onUpdates, onOffset, onState, ...options } = this.options;
    const poller: TelegramPoller = new TelegramPoller({
      ...options,
      token,
      offset: this.offset ?? offset,
      onUpdates: async (updates) => {
        if (this.#poller === poller) await onUpdates(this, updates);
      },
      onOffset: (next) => this.#poller === poller && onOffset(this, next),
      onState: (state) => {
        if (this.#poller !== poller) return;
        this.state = state;
        onState(this);
      },
    });
    void this.stop();
    this.token = token;
    this.state = { status: 'connecting' };
    this.#poller = poller;
    poller.start();
  }

  /** Resolves when nothing of it runs any more. */
  async stop(): Promise<void> {
    this.#poller?.stop();
    await this.#poller?.done();
  }
}
