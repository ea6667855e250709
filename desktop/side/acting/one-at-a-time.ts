import { SerialQueue } from '../../../common/serial-queue.ts';
import type { SideTab } from '../session/side-tab.ts';

const turns = new WeakMap<SideTab, SerialQueue>();

/** Several agents may work in one tab, but it has one pointer and one keyboard. */
export function oneAtATime<Result>(tab: SideTab, job: () => Promise<Result>): Promise<Result> {
  const turn = turns.get(tab) ?? new SerialQueue();
  turns.set(tab, turn);
  return turn.run(job);
}
