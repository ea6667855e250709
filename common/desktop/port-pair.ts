import type { Port } from './port.ts';

/** Two ends within this process. Either can be handed on to another one. */
export function portPair(): [Port, Port] {
  const first = new PairedPort();
  const second = new PairedPort();
  first.other = second;
  second.other = first;
  return [first, second];
}

class PairedPort implements Port {
  other?: PairedPort;
  readonly #onMessage: ((message: unknown) => void)[] = [];
  readonly #onClose: (() => void)[] = [];
  #kept: unknown[] = [];
  #closed = false;

  post(message: unknown): void {
    if (!this.#closed) this.other?.receive(message);
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.other?.close();
    for (const listener of this.#onClose.splice(0)) listener();
  }

  onMessage(listener: (message: unknown) => void): void {
    this.#onMessage.push(listener);
    const kept = this.#kept;
    this.#kept = [];
    for (const message of kept) listener(message);
  }

  onClose(listener: () => void): void {
    if (this.#closed) listener();
    else this.#onClose.push(listener);
  }

  receive(message: unknown): void {
    if (this.#onMessage.length === 0) this.#kept.push(message);
    for (const listener of this.#onMessage) listener(message);
  }
}
