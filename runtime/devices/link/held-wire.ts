import type { LinkWire } from './link-wire.ts';

type MessageListener = Parameters<LinkWire['onMessage']>[0];

/** Keeps what comes before anybody listens, for the first who does. */
export class HeldWire implements LinkWire {
  #held?: Parameters<MessageListener>[];

  /** `first` came before there was a wire to hold it. */
  constructor(
    private readonly wire: LinkWire,
    first?: Parameters<MessageListener>,
  ) {
    this.#held = first ? [first] : [];
    wire.onMessage((...message) => void this.#held?.push(message));
  }

  send(frame: string | Uint8Array, left?: () => void): void {
    this.wire.send(frame, left);
  }

  pause(): void {
    this.wire.pause?.();
  }

  resume(): void {
    this.wire.resume?.();
  }

  close(code?: number, reason?: string): void {
    this.wire.close(code, reason);
  }

  onMessage(listener: MessageListener): void {
    const held = this.#held ?? [];
    this.#held = undefined;
    this.wire.onMessage(listener);
    for (const message of held) listener(...message);
  }

  onClose(listener: Parameters<LinkWire['onClose']>[0]): void {
    this.wire.onClose(listener);
  }

  trusted(): void {
    this.wire.trusted?.();
  }
}
