import { asNumber, asObject } from '../../../../common/json.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';
import type { Services } from '../../../services.ts';
import { type Entries, takeChanges } from './told-changes.ts';
import { activityOn, entriesHash, fromLongForm, maxRuns } from './wire-entry.ts';

const expireMs = 15 * secondMs;

interface Held {
  entries: Entries;
  s: number;
  timer: unknown;
}

const wantsWhole = { v: 2, w: 1 };
const taken = { v: 2 };

/** Shows here which turns run on other PCs. */
export class LiveWorkReceiver {
  readonly #held = new Map<string, Held>();

  constructor(
    private readonly services: Pick<Services, 'log'>,
    private readonly show: (pc: string, entries: LiveActivity[]) => void,
    private readonly timers: Timers = unrefTimers,
  ) {}

  /** `w` in the answer asks for the whole list. */
  receive(message: unknown, pc: string): { v: number; w?: number } {
    const { runs, s, c, h } = asObject(message);
    const held = this.#held.get(pc);
    const number = asNumber(s);
    if (Array.isArray(runs) && number !== undefined) {
      const entries = runs.slice(0, maxRuns).flatMap((run) => fromLongForm(run) ?? []);
      this.#take(pc, new Map(entries.map((entry) => [entry.i, entry])), number);
      return taken;
    }
    if (Array.isArray(c)) {
      if (!held) return wantsWhole;
      const next = takeChanges(held.entries, held.s, c);
      this.#take(pc, next.entries, next.s);
      return next.isWhole ? taken : wantsWhole;
    }
    if (number === undefined || typeof h !== 'string') return taken;
    if (held) this.#take(pc, held.entries, held.s);
    return held?.s === number && entriesHash(held.entries) === h ? taken : wantsWhole;
  }

  forget(pc: string): void {
    const held = this.#held.get(pc);
    this.timers.clear(held?.timer);
    this.#held.delete(pc);
    if (held?.entries.size) this.show(pc, []);
  }

  forgetAll(): void {
    for (const pc of [...this.#held.keys()]) this.forget(pc);
  }

  #take(pc: string, entries: Entries, s: number): void {
    const before = this.#held.get(pc);
    this.timers.clear(before?.timer);
    const expire = () => {
      this.services.log.info('live work of a PC expired', { peer: pc });
      this.forget(pc);
    };
    this.#held.set(pc, { entries, s, timer: entries.size > 0 ? this.timers.set(expire, expireMs) : undefined });
    if (entriesHash(before?.entries ?? new Map()) === entriesHash(entries)) return;
    const activities = [...entries.values()].map((entry) => activityOn(pc, entry));
    this.show(pc, activities);
  }
}
