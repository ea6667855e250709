/** The tool calls and background jobs that a turn waits for. */
export class OpenToolCalls {
  /** Hears of every call that opens or closes. */
  onChange?: () => void;
  readonly #ids = new Set<string>();
  readonly #waiting: (() => void)[] = [];

  get any(): boolean {
    return this.#ids.size > 0;
  }

  open(id: string): void {
    this.#ids.add(id);
    this.onChange?.();
  }

  close(id: string): void {
    this.#ids.delete(id);
    this.onChange?.();
    if (!this.any) for (const step of this.#waiting.splice(0)) step();
  }

  closeAll(): void {
    for (const id of this.#ids) this.close(id);
  }

  /** When the calls that are open end, or else the next one does. */
  whenNextEnded(step: () => void): void {
    this.#waiting.push(step);
  }

  /** At the next moment at which none is open, before the engine can start another. */
  whenEnded(step: () => void): void {
    if (this.any) this.#waiting.push(step);
    else step();
  }
}
