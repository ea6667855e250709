const freshMs = 3000;
/** A menu that waits longer seems to hang. */
const longestWaitMs = 300;

/** What a website showed last. It is drawn beneath the website's own window, which can then go at any moment. */
export class LastPicture {
  #takenAt = -Infinity;
  #taking?: Promise<void>;

  constructor(
    private readonly take: () => Promise<string>,
    /** Resolves once it is on the screen. */
    private readonly draw: (dataUrl: string) => Promise<unknown>,
  ) {}

  /** An older one does where no new one comes in time; that still follows. */
  async ready(): Promise<void> {
    if (performance.now() - this.#takenAt < freshMs) return;
    await Promise.race([this.refresh(), new Promise((resolve) => setTimeout(resolve, longestWaitMs))]);
  }

  refresh(): Promise<void> {
    this.#taking ??= this.#renew().finally(() => (this.#taking = undefined));
    return this.#taking;
  }

  async #renew(): Promise<void> {
    const at = performance.now();
    const dataUrl = await this.take().catch(() => undefined);
    if (dataUrl === undefined) return;
    await this.draw(dataUrl);
    this.#takenAt = at;
  }
}
