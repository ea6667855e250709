import { open, rename } from 'node:fs/promises';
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
    this.#timer = this.#timers.set(() => void this.write(), this.options.delayMs ?? secondMs);
  }

  write(): Promise<void> {
    this.#settle();
    this.#writing = this.#writing.then(() => this.#write(this.#text())).catch((error) => this.#failed(error));
    return this.#writing;
  }

  /** Before the app ends. */
  flush(): void {
    if (!this.#isDue) return;
    this.#settle();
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

  async #write(text: string): Promise<void> {
    const temp = `${this.path}.${process.pid}.tmp`;
    const file = await open(temp, 'w', 0o600);
    try {
      await file.writeFile(text);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temp, this.path);
  }

  #failed(error: unknown): void {
    this.options.log(`${this.path} not written: ${error instanceof Error ? error.message : error}`);
  }
}
