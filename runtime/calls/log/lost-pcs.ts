import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';

/** So long the person's other PCs may take to be there again and to tell what they know. */
const returnMs = 20 * secondMs;

/** The person's other PCs that this one has lost. One of them may have gone on with a call that ended here by itself, or with this PC. */
export class LostPcs {
  /** By PC: when it was lost. */
  readonly #lost = new Map<string, number>();
  #waiting: (() => void)[] = [];
  #isStopped = false;

  constructor(
    private readonly services: Pick<Services, 'clock' | 'pcs' | 'sync'>,
    private readonly timers: Timers,
  ) {}

  /** Gives what ends it. */
  follow(): () => void {
    const leave = this.services.sync.links.join({
      offline: (id) => this.#lose(id),
      told: (id) => {
        if (this.#lost.delete(id)) for (const look of this.#waiting.splice(0)) look();
      },
    });
    return () => {
      leave();
      this.#isStopped = true;
    };
  }

  /** This PC goes to sleep, or was off. */
  loseAll(): void {
    for (const { id } of this.services.pcs.own()) this.#lose(id);
  }

  /** Resolves once all that were lost since then have told what they know, or could have. Nothing when none was. */
  heard(since: number): Promise<void> | undefined {
    const isHeard = () => [...this.#lost.values()].every((at) => at < since);
    if (isHeard()) return undefined;
    return new Promise((resolve) => {
      const end = () => this.#isStopped || resolve();
      const timer = this.timers.set(end, returnMs);
      const look = () => {
        if (!isHeard()) {
          this.#waiting.push(look);
          return;
        }
        this.timers.clear(timer);
        end();
      };
      look();
    });
  }

  #lose(id: string): void {
    if (this.services.pcs.isOwnPc(id)) this.#lost.set(id, this.services.clock.now());
  }
}
