import { SerialQueue } from './serial-queue.ts';

/** Hands things on in the order in which they came, though some take a while to get ready. */
export class InOrder<Thing> {
  readonly #queue = new SerialQueue();
  #waiting = 0;

  constructor(private readonly handOn: (thing: Thing) => void) {}

  /** At once, unless something has to wait. */
  add(thing: Thing | Promise<Thing>): void {
    if (this.#waiting === 0 && !(thing instanceof Promise)) {
      this.handOn(thing);
      return;
    }
    this.#waiting++;
    void this.#queue.run(async () => {
      const ready = await thing;
      this.#waiting--;
      this.handOn(ready);
    });
  }
}
