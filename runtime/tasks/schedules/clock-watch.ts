import { clamp } from '../../../common/clamp.ts';
import { asNumber, asObject } from '../../../common/json.ts';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

/** A clock is set by less now and then, and a timer may be late by it. */
export const clockJumpMs = minuteMs;
/**
 * A clock that is off by some hours may be that of another time zone, and then what has run was meant for that moment. One
 * that showed another day was wrong.
 */
export const otherDayMs = 12 * hourMs;
/** Few PCs are away for longer, and a clock that leaps by years is often put right within minutes. */
const farMs = 30 * dayMs;
const doubtMs = 10 * minuteMs;
const place = ['clock', 'seen'] as const;
const writtenMs = hourMs;

/** What the clock has shown. */
interface Seen {
  latest: number;
  /** Its longest leap ahead lately: a sleep, or it was set wrong then. The longer it is, the longer it may go unnoticed. */
  leapt?: { at: number; byMs: number };
  /** It went back to `since`, and shows no more than what was `latest` then. */
  behind?: { since: number; latest: number };
}

type Look =
  /** It was ahead by so much, and is right again since about then. */
  | { was: 'ahead'; byMs: number; since: number }
  /** It is wrong now, as after an empty battery. `byMs`: by so much, when that is new. */
  | { is: 'behind'; byMs?: number }
  | undefined;

/**
 * Tells a clock that went wrong from one that was put right, also where the app was closed meanwhile. Nothing else can: both
 * go back.
 */
export class ClockWatch {
  #seen?: Seen;
  #writtenAt = 0;

  constructor(private readonly services: Pick<Services, 'kv' | 'log'>) {}

  /** Of any moment between two looks. */
  note(now: number): void {
    const seen = (this.#seen ??= this.#read() ?? { latest: now });
    const byMs = now - seen.latest;
    if (byMs <= 0) return;
    seen.latest = now;
    if (seen.behind) return;
    if (seen.leapt && now - seen.leapt.at > clamp(seen.leapt.byMs, dayMs, farMs)) delete seen.leapt;
    const isLeap = byMs > otherDayMs && byMs > (seen.leapt?.byMs ?? 0);
    if (isLeap) seen.leapt = { at: now, byMs };
    if (isLeap || Math.abs(now - this.#writtenAt) > writtenMs) this.write();
  }

  /** Until when nothing is to be sent that could not be taken back: the clock has just leapt ahead by more than a month. */
  doubtedUntil(now: number): number | undefined {
    const { leapt } = this.#seen ?? {};
    const until = leapt && leapt.byMs > farMs ? leapt.at + doubtMs : now;
    return until > now ? until : undefined;
  }

  look(now: number): Look {
    const seen = (this.#seen ??= this.#read() ?? { latest: now });
    if (seen.behind) return this.#lookBehind(seen.behind, now);
    const byMs = seen.latest - now;
    if (byMs <= clockJumpMs) {
      this.note(now);
      return undefined;
    }
    const wasAhead = byMs <= Math.max(otherDayMs, (seen.leapt?.byMs ?? 0) + hourMs);
    this.#seen = wasAhead ? { latest: now } : { latest: now, behind: { since: now, latest: seen.latest } };
    this.write();
    return wasAhead ? { was: 'ahead', byMs, since: now - clockJumpMs } : { is: 'behind', byMs };
  }

  write(): void {
    if (!this.#seen) return;
    const { latest } = this.#seen;
    this.#writtenAt = latest;
    guarded(this.services.log, 'time of the clock not noted', () => this.services.kv.set(...place, this.#seen, latest));
  }

  /** What goes on like this for a day is believed. */
  #lookBehind(behind: NonNullable<Seen['behind']>, now: number): Look {
    const isRight = now >= behind.latest - hourMs;
    const since = Math.min(behind.since, now);
    if (!isRight && since > now - dayMs) {
      this.#seen = { latest: now, behind: { ...behind, since } };
      return { is: 'behind' };
    }
    this.#seen = { latest: now };
    this.write();
    return isRight ? undefined : { was: 'ahead', byMs: behind.latest - since, since };
  }

  #read(): Seen | undefined {
    const { latest, leapt, behind } = asObject(this.services.kv.get(...place)) as Partial<Seen>;
    return asNumber(latest) === undefined ? undefined : ({ latest, leapt, behind } as Seen);
  }
}
