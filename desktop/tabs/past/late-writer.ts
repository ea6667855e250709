import { open, rename, rm } from 'node:fs/promises';
import { errorText } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';

interface Options {
  log(line: string): void;
  delayMs?: number;
  timers?: Timers;
}

/** Writes a file a moment after its content changed, and never holds up this process for it: that would stop the mouse. */
export class LateWriter {
  readonly #timers: Timers;
  #timer?: unknown;
  #writing = Promise.resolve();
  #isDue = false;
  /** The newest writing, until its text is in place. */
  #newest?: object;

  constructor(
    private readonly path: string,
    private readonly content: () => unknown,
    private readonly options: Options,
  ) {
    this.#timers = options.timers ?? unrefTimers;
  }

  changed(): void {
    if (this.#isDue) return;
    this.#isDue = true;
    this.#timer = this.#timers.set(() => void this.write().catch(() => {}), this.options.delayMs ?? secondMs);
  }

  /** Fails where the file stays as it was. */
  write(): Promise<void> {
    this.#settle();
    const writing = (this.#newest = {});
    const written = this.#writing.then(() => this.#write(writing));
    this.#writing = written.catch((error) => this.#failed(error));
    return written;
  }

  /** Before the app ends. */
  flush(): void {
    if (!this.#isDue && !this.#newest) return;
    this.#settle();
    this.#newest = undefined;
    try {
      writeFileAtomic(this.path, this.#text());
    } catch (error) {
      this.#failed(error);
    }
  }

  #settle(): void {
    this.#timers.clear(this.#timer);
    this.#isDue = false;
  }

  #text(): string {
    return `${JSON.stringify(this.content())}\n`;
  }

  async #write(writing: object): Promise<void> {
    if (writing !== this.#newest) return;
    const temp = `${this.path}.0.tmp`;
    const file = await open(temp, 'w', 0o600);
    try {
      await file.writeFile(this.#text());
      await file.sync();
    } finally {
      await file.close();
    }
    // The app may be ending, and have written a newer text.
    if (writing !== this.#newest) return rm(temp, { force: true });
    await rename(temp, this.path);
    this.#newest = undefined;
  }

  #failed(error: unknown): void {
    this.options.log(`${this.path} not written: ${errorText(error)}`);
  }
}
