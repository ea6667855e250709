import { OstrelError } from '../../../common/errors.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { ComputerActor } from '../computer-actor.ts';

const mostCallers = 100;

/**
 * When each agent last knew what has the keyboard and what lies where, from a look or a step of its own. The person may
 * have gone on elsewhere since: a text for a letter would land in their chat, and its Enter would send it.
 */
export class LastLooks {
  readonly #at = new Map<string, number>();

  note({ key }: ComputerActor): void {
    this.#at.delete(key);
    this.#at.set(key, performance.now());
    keepNewest(this.#at, mostCallers);
  }

  /** `pressedMs`: since the person last pressed a key or a button. Who has not looked yet knows what was there at the start. */
  check({ key }: ComputerActor, pressedMs: number): void {
    if (performance.now() - pressedMs <= (this.#at.get(key) ?? 0)) return;
    const message =
      'The person has clicked or typed on this PC since I last looked, so this could land in their work, and nothing was done. I look at the whole screen first (computer.screenshot without window), and bring my window forward again where it is not in front.';
    throw new OstrelError('conflict', message);
  }
}
