import { guardedAsync, type Log } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';

/** Works on files in the background: one at a time, oldest first, each waiting once. */
export class FileQueue {
  readonly #waiting = new Set<string>();
  #running?: Promise<void>;
  #stopped = false;

  constructor(
    private readonly log: Log,
    private readonly failureText: string,
    private readonly work: (fileId: string) => Promise<void>,
  ) {}

  /** Work that waited for something asks this before it touches the database again. */
  get stopped(): boolean {
    return this.#stopped;
  }

  enqueue(fileId: string): void {
    if (this.#stopped) return;
    this.#waiting.add(fileId);
    this.#running ??= this.#drain();
  }

  drop(fileId: string): void {
    this.#waiting.delete(fileId);
  }

  async idle(): Promise<void> {
    while (this.#running) await this.#running;
  }

  stop(): void {
    this.#stopped = true;
    this.#waiting.clear();
  }

  async #drain(): Promise<void> {
    await nextRound();
    for (const id of this.#waiting) {
      this.#waiting.delete(id);
      await guardedAsync(this.log, this.failureText, () => this.work(id), { id });
    }
    this.#running = undefined;
  }
}
