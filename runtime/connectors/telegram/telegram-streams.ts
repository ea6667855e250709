import type { TelegramUpdate } from './api/read-update.ts';
import { type PollerOptions, type PollState, TelegramPoller } from './telegram-poller.ts';

export class TelegramStreams {
  /** By bot id. */
  readonly #streams = new Map<string, BotStream>();

  constructor(private readonly options: StreamOptions) {}

  has(botId: string): boolean {
    return this.#streams.has(botId);
  }

  of(bridgeId: string): BotStream | undefined {
    return [...this.#streams.values()].find(({ bridges }) => bridges.has(bridgeId));
  }

  /** Whether the bridge works with the token's bot, or with none. */
  fits(bridgeId: string, token: string): boolean {
    return this.of(bridgeId) === undefined || this.#streams.get(botIdOf(token))?.bridges.has(bridgeId) === true;
  }

  /** The stream of the token's bot, which reads from now on. */
  ensure(token: string, offset?: number): BotStream {
    const botId = botIdOf(token);
    const stream = this.#streams.get(botId) ?? new BotStream(this.options);
    this.#streams.set(botId, stream);
    stream.read(token, offset);
    return stream;
  }

  /** A bot that serves no bridge is read no more. */
  leave(bridgeId: string): void {
    for (const [botId, stream] of this.#streams) {
      if (!stream.bridges.delete(bridgeId) || stream.bridges.size > 0) continue;
      void stream.stop();
      this.#streams.delete(botId);
    }
  }

  async stop(): Promise<void> {
    const streams = [...this.#streams.values()];
    this.#streams.clear();
    await Promise.all(streams.map((stream) => stream.stop()));
  }
}

export function botIdOf(token: string): string {
  return token.replace(/:.*/s, '');
}

interface StreamOptions extends Pick<PollerOptions, 'api' | 'clock' | 'log' | 'sleep'> {
  onUpdates(stream: BotStream, updates: TelegramUpdate[]): Promise<void>;
  onOffset(stream: BotStream, offset: number): void;
  onState(stream: BotStream): void;
}

/** One bot, for all bridges that use it. Its token stands in memory only. */
class BotStream {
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
