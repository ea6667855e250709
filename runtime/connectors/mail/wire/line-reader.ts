import type { Socket } from 'node:net';
import { mebibyte } from '../../../../common/sizes.ts';

const maxLineBytes = 8 * mebibyte;
const maxLiteralBytes = 48 * mebibyte;

/**
 * Cuts what a server sends into lines and literals, for one reader at a time. It takes from the socket only what is
 * asked for, so a server that talks without end fills no memory.
 */
export class ImapLineReader {
  /** What ended the stream. */
  closedWith?: Error;
  /** Everything read so far, in bytes. */
  consumed = 0;
  #held: Buffer[] = [];
  readonly #chunks: AsyncIterator<Buffer>;

  constructor(private readonly socket: Socket) {
    this.#chunks = socket.iterator({ destroyOnReturn: false });
  }

  /** The server has said more than was read. */
  get isAhead(): boolean {
    return this.#held.length > 0 || this.socket.readableLength > 0;
  }

  /** Without its line end. A last line that has none is never given. */
  async line(): Promise<string> {
    let size = 0;
    for (let index = 0; ; index++) {
      if (size > maxLineBytes) throw new Error('line too long');
      const chunk = this.#held[index] ?? (await this.#more());
      const end = chunk.indexOf(0x0a);
      if (end >= 0) {
        const line = await this.#take(size + end + 1);
        return line.toString('utf8', 0, line.length - (line.at(-2) === 0x0d ? 2 : 1));
      }
      size += chunk.length;
    }
  }

  bytes(count: number): Promise<Buffer> {
    return count > maxLiteralBytes ? Promise.reject(new Error('literal too large')) : this.#take(count);
  }

  /** Before a TLS upgrade. What came early goes: it was said in plain text, by whoever sits in between. */
  async detach(): Promise<void> {
    this.#held = [];
    await this.#chunks.return?.();
  }

  async #more(): Promise<Buffer> {
    if (this.closedWith) throw this.closedWith;
    try {
      const { value, done } = await this.#chunks.next();
      if (done) throw new Error('closed');
      this.#held.push(value);
      return value;
    } catch (error) {
      this.closedWith = error instanceof Error ? error : new Error('closed');
      throw this.closedWith;
    }
  }

  /** Copied as they come, so that neither a few bytes keep a chunk nor a large literal stands in memory twice. */
  async #take(count: number): Promise<Buffer> {
    const taken = Buffer.allocUnsafe(count);
    for (let size = 0; size < count; ) {
      const chunk = this.#held[0] ?? (await this.#more());
      const copied = chunk.copy(taken, size, 0, count - size);
      if (copied < chunk.length) this.#held[0] = chunk.subarray(copied);
      else this.#held.shift();
      size += copied;
    }
    this.consumed += count;
    return taken;
  }
}
