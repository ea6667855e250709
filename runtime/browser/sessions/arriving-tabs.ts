const longestMs = 5000;

/** Tabs that a page is opening. The driver shows them late, when their first answer is there. */
export class ArrivingTabs {
  readonly #expected: (() => void)[] = [];
  readonly #running = new Set<Promise<void>>();

  /** A page is about to open one. */
  expect(): void {
    this.add(new Promise((resolve) => this.#expected.push(resolve)));
  }

  /** One is there. */
  arrived(): void {
    this.#expected.shift()?.();
  }

  /** What must end before the new tab can be read. */
  add(work: Promise<void>): void {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, longestMs).unref();
    });
    const bounded = Promise.race([work, late]).finally(() => {
      clearTimeout(timer);
      this.#running.delete(bounded);
    });
    this.#running.add(bounded);
  }

  async settled(): Promise<void> {
    while (this.#running.size > 0) await Promise.all(this.#running);
  }
}
