import { mebibyte } from '../../../common/sizes.ts';

export const officeLimits = {
  bytes: 20 * mebibyte,
  /** Of one reading. */
  chars: 1_000_000,
  /** That a reading may pass over before it comes to its first line. */
  passedChars: 16_000_000,
  slides: 2000,
  columns: 100,
};

/** Collects a converter's lines from one of them on, and stops the converter by throwing when it is full. */
export class OfficeText {
  isFull = false;
  readonly #lines: string[] = [];
  #chars = 0;
  #passedChars = 0;
  #count = 0;
  #last = '';

  constructor(private readonly fromLine = 1) {}

  push(...texts: string[]): void {
    for (const line of texts.flatMap((text) => text.split('\n')).map((text) => text.trimEnd())) {
      if (!line && !this.#last) continue;
      this.needRoom(line.length + 1);
      this.#last = line;
      if (++this.#count < this.fromLine) this.#passedChars += line.length + 1;
      else {
        this.#chars += line.length + 1;
        this.#lines.push(line);
      }
    }
  }

  /** How many lines there were so far. */
  get count(): number {
    return this.#count - (this.#count > 0 && !this.#last ? 1 : 0);
  }

  /** Also for a line that is still being put together. */
  needRoom(chars: number): void {
    if (this.#chars + chars <= officeLimits.chars && this.#passedChars <= officeLimits.passedChars) return;
    this.isFull = true;
    throw new Error('The text is full.');
  }

  toString(): string {
    return this.#lines.join('\n').trimEnd();
  }
}

export function tableRow(cells: string[]): string {
  return `| ${cells.map((cell) => cell.replaceAll('|', '/')).join(' | ')} |`;
}
