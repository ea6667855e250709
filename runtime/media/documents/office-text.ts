import { mebibyte } from '../../../common/sizes.ts';

export const officeLimits = { bytes: 20 * mebibyte, chars: 1_000_000, rows: 20_000, slides: 2000, columns: 100 };

/** Collects a converter's lines, and stops the converter by throwing when it is full. */
export class OfficeText {
  truncated = false;
  readonly #lines: string[] = [];
  #chars = 0;

  push(...lines: string[]): void {
    for (const line of lines.map((line) => line.trimEnd())) {
      if (!line && !this.#lines.at(-1)) continue;
      this.needRoom(line.length + 1);
      this.#chars += line.length + 1;
      this.#lines.push(line);
    }
  }

  /** Also for a line that is still being put together. */
  needRoom(chars: number): void {
    if (this.#chars + chars <= officeLimits.chars) return;
    this.truncated = true;
    throw new Error('The text is full.');
  }

  toString(): string {
    return this.#lines.join('\n').trim() + (this.truncated ? '\n[truncated]' : '');
  }
}

export function tableRow(cells: string[]): string {
  return `| ${cells.map((cell) => cell.replaceAll('|', '/')).join(' | ')} |`;
}
