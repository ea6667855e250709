import type { DevtoolsSession } from './devtools-session.ts';

/** The person's element picker in a tab. It rests while agents or viewers act there. */
export class ElementPicking {
  isOn = false;
  #changes = 0;
  #holds = 0;
  #held: Promise<unknown> = Promise.resolve();

  constructor(private readonly cdp: DevtoolsSession) {}

  /** Gives whether the page took it. */
  async set(on: boolean): Promise<boolean> {
    const change = ++this.#changes;
    this.isOn = on;
    const isTaken = await this.tell();
    if (on && !isTaken && change === this.#changes) this.isOn = false;
    return isTaken;
  }

  async hold(hold: boolean): Promise<void> {
    const before = this.#holds;
    this.#holds = Math.max(0, before + (hold ? 1 : -1));
    if (this.isOn && before > 0 !== this.#holds > 0) this.#held = this.tell();
    if (hold) await this.#held;
  }

  /** Each document has to hear of it. */
  async tell(): Promise<boolean> {
    const wanted = this.isOn;
    return this.cdp.ask('pick', [wanted, this.#holds > 0]).then(
      (isOn) => isOn === wanted,
      () => false,
    );
  }
}
