/** The tool calls and background jobs that a turn waits for. */
export class OpenCalls {
  readonly #ids = new Set<string>();
  #waiting: (() => void)[] = [];

  get any(): boolean {
    return this.#ids.size > 0;
  }

  open(id: string): void {
    this.#ids.add(id);
  }

  close(id: string): void {
    this.#ids.delete(id);
    if (!this.any) for (const resolve of this.#waiting.splice(0)) resolve();
  }

  closeAll(): void {
    for (const id of this.#ids) this.close(id);
  }

  /** The next moment at which none is open. */
  async ended(): Promise<void> {
    if (this.any) await new Promise<void>((resolve) => this.#waiting.push(resolve));
  }
}
