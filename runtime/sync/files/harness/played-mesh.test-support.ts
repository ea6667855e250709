/** Who waits, and whose turn it is, is decided by the test alone, so that every run can be had again. */
export class PlayedMesh {
  time = 1.7e12;
  readonly #waiting: { owner: object; go(): void }[] = [];

  constructor(readonly random: (below: number) => number) {}

  /** Where a PC can lose its power, or its link. What has stopped waits for ever. */
  pause(owner: object): Promise<void> {
    return new Promise((go) => this.#waiting.push({ owner, go }));
  }

  stop(owner: object): void {
    for (let at = this.#waiting.length - 1; at >= 0; at--)
      if (this.#waiting[at]?.owner === owner) this.#waiting.splice(at, 1);
  }

  /** Says whether anything was left to do. */
  async step(): Promise<boolean> {
    const [next] = this.#waiting.splice(this.random(Math.max(1, this.#waiting.length)), 1);
    next?.go();
    await rounds(next ? 2 : 6);
    return next !== undefined || this.#waiting.length > 0;
  }

  async rest(): Promise<void> {
    for (let steps = 0; await this.step(); steps++) if (steps > 20_000) throw new Error('never at rest');
  }
}

async function rounds(count: number): Promise<void> {
  for (let round = 0; round < count; round++) await new Promise((resolve) => setImmediate(resolve));
}
