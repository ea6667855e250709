import type { RpcFrame } from '../../../common/rpc.ts';

/** What a transport hands to the hub. */
export interface RpcConnection {
  /** Never waits. An event frame is shared among connections and must not be changed. Only a long list may be compressed. */
  send(frame: RpcFrame, isLongList?: boolean): void;
  close(): void;
  /** Each incoming frame, as text, bytes or a parsed value. */
  onMessage(listener: (frame: unknown) => void): void;
  onClose(listener: () => void): void;
}

/** The listeners of a connection; its transport calls `deliver` and `ended`. */
export abstract class BaseConnection implements RpcConnection {
  readonly #onMessage: ((frame: unknown) => void)[] = [];
  readonly #onClose: (() => void)[] = [];
  #closed = false;

  abstract send(frame: RpcFrame, isLongList?: boolean): void;
  abstract close(): void;

  get closed(): boolean {
    return this.#closed;
  }

  onMessage(listener: (frame: unknown) => void): void {
    this.#onMessage.push(listener);
  }

  onClose(listener: () => void): void {
    if (this.#closed) listener();
    else this.#onClose.push(listener);
  }

  deliver(frame: unknown): void {
    for (const listener of this.#onMessage) listener(frame);
  }

  /** Runs the close listeners, once. */
  protected ended(): void {
    this.#closed = true;
    for (const listener of this.#onClose.splice(0)) listener();
  }
}
