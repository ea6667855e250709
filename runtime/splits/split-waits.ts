import type { SplitPart } from '../../common/records/split.ts';
import { hasEnded } from '../../common/records/split.ts';
import { unrefTimers } from '../../common/time/timers.ts';

/** `parts`: they have all ended. `early`: the turn has something new to read, or has waited long enough. */
export type WaitEnd = 'parts' | 'early' | 'stopped';

interface Hold {
  runId: string;
  splitIds: ReadonlySet<string>;
  notes: string[];
  /** Only the first end counts. */
  end(how: WaitEnd): void;
}

/** The calls of origins that wait for their parts. */
export class SplitWaits {
  readonly #holds = new Set<Hold>();

  constructor(private readonly getSplit: (splitId: string) => SplitPart | undefined) {}

  /** Gives how the wait ended, with what its parts told the origin meanwhile. */
  async hold(
    runId: string,
    splitIds: readonly string[],
    signal: AbortSignal,
    limitMs: number,
  ): Promise<{ ended: WaitEnd; notes: string[] }> {
    let end: Hold['end'] = () => {};
    const ending = new Promise<WaitEnd>((resolve) => {
      end = resolve;
    });
    const hold: Hold = { runId, splitIds: new Set(splitIds), notes: [], end };
    const stop = () => end('stopped');
    const timer = unrefTimers.set(() => end('early'), Math.max(1, limitMs));
    this.#holds.add(hold);
    signal.addEventListener('abort', stop);
    if (signal.aborted) stop();
    this.look();
    try {
      return { ended: await ending, notes: hold.notes };
    } finally {
      // Not when it ends: until its caller goes on, the parts still count as waited for, and wake nobody.
      this.#holds.delete(hold);
      unrefTimers.clear(timer);
      signal.removeEventListener('abort', stop);
    }
  }

  /** Ends the waits whose parts have all ended. */
  look(): void {
    const isOver = (splitId: string) => {
      const part = this.getSplit(splitId);
      return !part || hasEnded(part);
    };
    for (const { splitIds, end } of this.#holds) if ([...splitIds].every(isOver)) end('parts');
  }

  /** Gives the parts that the run waited for. */
  end(runId: string, how: WaitEnd): string[] {
    const own = [...this.#holds].filter((hold) => hold.runId === runId);
    for (const hold of own) hold.end(how);
    return own.flatMap(({ splitIds }) => [...splitIds]);
  }

  /** False when nobody waits for the part. */
  note(splitId: string, text: string): boolean {
    const waiting = [...this.#holds].filter(({ splitIds }) => splitIds.has(splitId));
    for (const { notes } of waiting) notes.push(text);
    return waiting.length > 0;
  }

  waitingFor(splitId: string): boolean {
    return [...this.#holds].some(({ splitIds }) => splitIds.has(splitId));
  }

  isWaiting(runId: string): boolean {
    return [...this.#holds].some((hold) => hold.runId === runId);
  }
}
