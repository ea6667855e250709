import { createHash } from 'node:crypto';
import { lstatSync, readFileSync } from 'node:fs';
import { isMissingFile } from '../../storage/text-files/read-text-file.ts';

type Mark = { size: number; hash: string } | 'deleted';

const maxMarks = 1000;
const maxMarkedBytes = 4 * 1024 * 1024;

/** What the app last wrote where. A change that left exactly that content is the echo of its own write. */
export class OwnWriteMarks {
  readonly #marks = new Map<string, Mark>();

  /** Without a text: the app deleted the file. */
  set(key: string, text: string | undefined): void {
    this.#marks.delete(key);
    const size = Buffer.byteLength(text ?? '');
    if (size > maxMarkedBytes) return;
    this.#marks.set(key, text === undefined ? 'deleted' : { size, hash: hashOf(text) });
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
      mark !== 'deleted' && status.isFile() && status.size === mark.size && hashOf(readFileSync(path)) === mark.hash
    );
  } catch (error) {
    return mark === 'deleted' && isMissingFile(error);
  }
}

function hashOf(content: string | Buffer): string {
  return createHash('sha256').update(content).digest('base64');
}
