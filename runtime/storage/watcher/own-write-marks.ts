import { lstatSync } from 'node:fs';
import { mebibyte } from '../../../common/sizes.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { isMissingFile } from '../../../machine/files/read-text-file.ts';

type Mark = { size: number; hash: string } | 'deleted';

const maxMarks = 1000;
const maxMarkedBytes = 4 * mebibyte;

/** What the app last wrote where. A change that left exactly that content is the echo of its own write. */
export class OwnWriteMarks {
  readonly #marks = new Map<string, Mark>();

  /** Without a text: the app deleted the file. */
  set(key: string, text: string | undefined): void {
    this.#marks.delete(key);
    const size = Buffer.byteLength(text ?? '');
    if (size > maxMarkedBytes) return;
    this.#marks.set(key, text === undefined ? 'deleted' : { size, hash: sha256Hex(text) });
    for (const oldest of this.#marks.keys()) {
      if (this.#marks.size <= maxMarks) break;
      this.#marks.delete(oldest);
    }
  }

  /** A mark that holds stays, for one write causes several notices. */
  holds(key: string, path: string): boolean {
    const mark = this.#marks.get(key);
    if (mark && matches(mark, path)) return true;
    this.#marks.delete(key);
    return false;
  }

  clear(): void {
    this.#marks.clear();
  }
}

function matches(mark: Mark, path: string): boolean {
  try {
    const status = lstatSync(path);
    return (
      mark !== 'deleted' && status.isFile() && status.size === mark.size && sha256Hex(readFileSync(path)) === mark.hash
    );
  } catch (error) {
    return mark === 'deleted' && isMissingFile(error);
  }
}
