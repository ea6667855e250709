import { firstChars, lastChars } from '../../../common/text/cut-text.ts';

const shownAtStart = 6000;
const shownAtEnd = 14_000;
/** Kept beyond what is shown, so that a secret across the cut is still whole when it is masked. */
const margin = 16_384;
/** Of UTF-8, for one UTF-16 unit. */
const mostBytes = 3;

/** The start and the end of what a command prints, in constant memory however much that is. */
export class BoundedOutput {
  bytes = 0;
  readonly #head = Buffer.allocUnsafe(mostBytes * (shownAtStart + margin));
  readonly #tail = Buffer.allocUnsafe(mostBytes * (shownAtEnd + margin));
  #headBytes = 0;
  #tailBytes = 0;

  add(chunk: Buffer): void {
    this.bytes += chunk.length;
    const toHead = chunk.copy(this.#head, this.#headBytes);
    this.#headBytes += toHead;
    const rest = chunk.subarray(Math.max(toHead, chunk.length - this.#tail.length));
    const kept = Math.min(this.#tailBytes, this.#tail.length - rest.length);
    this.#tail.copyWithin(0, this.#tailBytes - kept, this.#tailBytes);
    this.#tailBytes = kept + rest.copy(this.#tail, kept);
  }

  text(mask: (text: string) => string): string {
    const [head, tail] = [this.#head.subarray(0, this.#headBytes), this.#tail.subarray(0, this.#tailBytes)];
    const whole = this.bytes === head.length + tail.length ? mask(Buffer.concat([head, tail]).toString()) : undefined;
    if (whole !== undefined && whole.length <= shownAtStart + shownAtEnd) return whole;
    // Masking may shorten a text so much that the cut edge would come into view: half of the margin always stays out.
    const [start, end] = [
      whole ?? mask(head.toString()).slice(0, -margin / 2),
      whole ?? mask(tail.toString()).slice(margin / 2),
    ];
    const note = `[output truncated: ${this.bytes} bytes in all; I send it to a file when I need the middle]`;
    return `${firstChars(start, shownAtStart)}\n${note}\n${lastChars(end, shownAtEnd)}`;
  }
}
