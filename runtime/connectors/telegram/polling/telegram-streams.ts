import { BotStream, type StreamOptions } from './bot-stream.ts';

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
