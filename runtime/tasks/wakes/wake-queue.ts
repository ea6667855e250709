import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { toJson } from '../../../common/columns.ts';
import { normalizeOrigin } from '../../../common/origin.ts';
import { textPortion } from '../../../common/portion.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Database } from '../../storage/database.ts';
import { isRetryNote } from '../../turns/retry-note.ts';
import { answersNow, colleaguesNow } from '../../visibility/turn-now.ts';
import { joinedWords, mattersIn, ownersAnswers, type WhoseWords, wordsFor } from '../../visibility/whose-words.ts';
import {
  type ClaimedWake,
  rulesOfReason,
  type Unsigned,
  type Wake,
  type WakeReason,
  type WakeRequest,
  type WakeTrips,
} from './wake.ts';
import { apartKey, baseId, claimId, requestId, wakeKeyId, wakeKeyOf, withApartSuffix } from './wake-ids.ts';
import { withMailProvenance } from './wake-origin.ts';
import { idleReturnsAfter, isTry, maxIdleReturns, type WakeReturn } from './wake-returns.ts';
import { type WakeScope, WakeStore } from './wake-store.ts';

/** When a wake is due that waits for `goOn`, or for something new that joins it. A clock that was ahead moves it a little. */
export const untilTold = Date.UTC(2300, 0);
const leeway = 100 * 365 * dayMs;

const ownTrip: WakeTrips = { '': 0 };
const maxNote = 12_000;
const shortenedChars = 400;
const blankLine = '\n\n';
const leftOut = /^\[… (\d+) earlier notes? left out/;

export interface WakeChange {
  agentId: string;
  dueAt?: number;
  /** The wake was waiting already, just as asked for. */
  unchanged?: true;
  /** This one came back again and again with nothing done. Without `dueAt` it is gone. */
  stuck?: Wake;
}

/** Every turn starts as a wake here. The queue starts nothing: the scheduler announces, the dispatcher claims. */
export class WakeQueue {
  readonly #store: WakeStore;
  readonly #listeners = new Set<(change: WakeChange) => void>();

  constructor(
    private readonly db: Database,
    private readonly clock: Clock,
  ) {
    this.#store = new WakeStore(db);
  }

  /** Queues a wake, or joins it to the waiting one with the same key. For lines of different people it queues one for each. */
  wake(request: WakeRequest): void {
    const dueAt = request.dueAt ?? this.clock.now();
    const written = this.db.tx(() =>
      // The copies have not travelled.
      mattersIn(request.wokenBy).map((wokenBy, at) =>
        this.#wakeSilently({ ...request, wokenBy, trips: at === 0 ? request.trips : undefined }, dueAt),
      ),
    );
    const unchanged = written.every(({ isWritten }) => !isWritten);
    this.#changed({ agentId: request.agentId, dueAt, ...(unchanged && { unchanged }) });
  }

  cancel(agentId: string, scope: WakeScope = {}): void {
    if (this.#store.deleteWaiting(agentId, scope)) this.#changed({ agentId });
  }

  hasKey(agentId: string, key: string): boolean {
    return this.#store.hasKeyId(agentId, wakeKeyId(agentId, key));
  }

  cancelKey(agentId: string, key: string): boolean {
    const went = this.#store.deleteKeyId(agentId, wakeKeyId(agentId, key));
    if (went) this.#changed({ agentId });
    return went;
  }

  cancelTask(taskId: string, reasons?: readonly WakeReason[]): void {
    for (const agentId of new Set(this.#store.deleteOfTask(taskId, reasons))) this.#changed({ agentId });
  }

  /** How many wakes wait, due or not. */
  pending(agentId?: string): number {
    return this.#store.countWaiting(agentId);
  }

  /** The waiting wakes that were tried before or are due. */
  retries(): number {
    return this.#store.countTriedOrDue(this.clock.now());
  }

  /** Claimed wakes too. */
  list(agentId: string): Wake[] {
    return this.#store.list(agentId);
  }

  /** Those that no turn has taken. */
  waiting(agentIds: readonly string[]): Wake[] {
    return this.#store.waiting(agentIds);
  }

  /** Takes the agent's due wakes, or these of them, for one turn: it ends with `done` or `release` of the ids given here. */
  claim(agentId: string, only?: readonly string[]): ClaimedWake[] {
    const now = this.clock.now();
    return this.db.tx(() => {
      const due = this.#store.dueIds(agentId, now).filter((id) => only?.includes(id) ?? true);
      return due.flatMap((id) => this.#store.claim(id, claimId(id, now), now) ?? []);
    });
  }

  done(ids: readonly string[]): void {
    this.db.tx(() => {
      for (const id of ids) this.#store.delete(id);
    });
  }

  /** Puts wakes back. Without `dueAt` nobody is announced again: the caller looks for due wakes itself. */
  release(ids: readonly string[], why: WakeReturn, { dueAt, note }: { dueAt?: number; note?: string } = {}): void {
    this.db.tx(() => {
      const agentIds = new Set<string>();
      for (const id of ids) {
        const wake = this.#store.get(id);
        if (!wake) continue;
        if (note) wake.note = replaceRetryNote(wake.note, note);
        if (wake.claimedAt !== undefined && !isTry(why)) wake.attempts = Math.max(0, wake.attempts - 1);
        const before = wake.idleReturns ?? 0;
        wake.idleReturns = idleReturnsAfter(why, before) || undefined;
        const { next } = this.#requeue(wake, dueAt ?? wake.dueAt);
        if ((wake.idleReturns ?? 0) > before && (next.idleReturns ?? 0) >= maxIdleReturns) this.#stop(next);
        agentIds.add(wake.agentId);
      }
      for (const agentId of agentIds) this.#changed({ agentId, dueAt });
    });
  }

  /** What was put off until then is due now. */
  goOn(agentId: string): void {
    const dueAt = this.clock.now();
    const waiting = this.#store.waiting([agentId]).filter((wake) => wake.dueAt > untilTold - leeway);
    for (const wake of waiting) this.#upsert({ ...wake, dueAt });
    if (waiting.length > 0) this.#changed({ agentId, dueAt });
  }

  dueAgents(now = this.clock.now()): string[] {
    return this.#store.agentsDue(Number.MIN_SAFE_INTEGER, now);
  }

  /** The agents with a waiting wake due after `from`, up to and including `to`. */
  dueBetween(from: number, to: number): string[] {
    return this.#store.agentsDue(from, to);
  }

  nextDueAfter(time: number): number | undefined {
    return this.#store.nextDueAfter(time);
  }

  /** At start-up, before anybody reads them: what an older version left waiting gets its source from its maker. */
  signOld(whose: (wake: Unsigned<Wake>) => WhoseWords): void {
    this.db.tx(() => {
      for (const wake of this.#store.unsigned()) this.#store.sign(wake.id, whose(wake));
    });
  }

  /** At start-up, before any turn: returns the wakes of turns that the last process left unfinished. */
  reconcile(): number {
    const now = this.clock.now();
    return this.db.tx(() => {
      const claimed = this.#store.claimed();
      for (const wake of claimed) this.#requeue(wake, Math.min(wake.dueAt, now));
      return claimed.length;
    });
  }

  /**
   * The clock went back by `ms`: what came in or was put off before would wait for the time that it had shown. `upTo`: what was
   * due later than that waits for it.
   */
  clockSetBack(ms: number, upTo = Number.MAX_SAFE_INTEGER): void {
    for (const change of this.#store.bringForward(ms, this.clock.now(), upTo)) this.#changed(change);
  }

  onChange(listener: (change: WakeChange) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  #wakeSilently(request: WakeRequest, dueAt: number): Upserted {
    const origin = withMailProvenance(normalizeOrigin(request.origin));
    // A line tells itself whose it is.
    const isForLine = request.wokenBy.some(({ seq }) => seq !== undefined);
    const [others, answers] = isForLine ? [[], []] : [colleaguesNow(), answersNow()];
    const along = [others.length > 0 && wordsFor(others), answers.length > 0 && ownersAnswers(answers)];
    const wokenBy = along.reduce<WhoseWords>((all, more) => (more ? joinedWords(all, more) : all), request.wokenBy);
    const coalesceKey = wakeKeyOf({ ...request, origin });
    const id = requestId({ ...request, origin, wokenBy });
    const added = { createdAt: this.clock.now(), attempts: 0 };
    return this.#upsert({ ...request, id, coalesceKey, origin, wokenBy, dueAt, ...added });
  }

  /** Only inside a transaction: between its two writes the wake exists nowhere. */
  #requeue(wake: Wake, dueAt: number): Upserted {
    this.#store.delete(wake.id);
    const id = baseId(wake);
    return id ? this.#upsert({ ...wake, id, dueAt }, { requeued: true }) : this.#wakeSilently(wake, dueAt);
  }

  /** It would go on like this without end. What a person waits for is tried again, after long waits or with their next line. */
  #stop(wake: Wake): void {
    const again = (wake.idleReturns ?? 0) - maxIdleReturns;
    const wait = backoffDelay(again + 1, backoffTable.quiet);
    const dueAt = this.#store.isForPerson(wake) ? this.clock.now() + wait : undefined;
    if (dueAt === undefined) this.#store.delete(wake.id);
    else this.#store.put({ ...wake, dueAt });
    this.#changed({ agentId: wake.agentId, dueAt, ...(again === 0 && { stuck: wake }) });
  }

  #upsert(wake: Wake, { requeued = false } = {}): Upserted {
    const stored = this.#store.get(wake.id);
    if (stored && apartKey(stored) !== apartKey(wake))
      return this.#upsert({ ...wake, id: withApartSuffix(wake.id, wake) }, { requeued });
    const next = stored ? joinedWake(stored, wake, requeued) : wake;
    // Every line for a busy agent joins the same wake and most change nothing; writing would dirty its indexes.
    const isWritten = !stored || toJson(next) !== toJson(stored);
    if (isWritten) this.#store.put(next);
    return { next, isWritten };
  }

  #changed(change: WakeChange): void {
    this.db.afterCommit(() => {
      for (const listener of this.#listeners) {
        try {
          listener(change);
        } catch {
          // The write stands, and the other listeners must hear of it.
        }
      }
    });
  }
}

interface Upserted {
  /** As it waits now. */
  next: Wake;
  isWritten: boolean;
}

/** A requeued wake is the older of the two, so its note comes first. */
function joinedWake(stored: Wake, wake: Wake, requeued: boolean): Wake {
  const [older, newer] = requeued ? [wake, stored] : [stored, wake];
  const note = mergeNotes(older.note, newer.note);
  const idleReturns = Math.max(stored.idleReturns ?? 0, wake.idleReturns ?? 0);
  return {
    ...stored,
    reason: rulesOfReason(wake.reason).priority < rulesOfReason(stored.reason).priority ? wake.reason : stored.reason,
    note,
    dueAt: Math.min(stored.dueAt, wake.dueAt),
    createdAt: Math.min(stored.createdAt, wake.createdAt),
    attempts: Math.max(stored.attempts, wake.attempts),
    // With something new to say it is no longer the same.
    idleReturns: note === older.note && idleReturns > 0 ? idleReturns : undefined,
    conversationId: stored.conversationId ?? wake.conversationId,
    taskId: stored.taskId ?? wake.taskId,
    origin: stored.origin ?? wake.origin,
    wokenBy: joinedWords(stored.wokenBy, wake.wokenBy),
    trips: joinedTrips(stored.trips, wake.trips),
  };
}

function joinedTrips(first: WakeTrips | undefined, second: WakeTrips | undefined): WakeTrips | undefined {
  if (!first && !second) return undefined;
  const joined = { ...(first ?? ownTrip) };
  for (const [id, hop] of Object.entries(second ?? ownTrip)) joined[id] = Math.max(hop, joined[id] ?? 0);
  return joined;
}

/** Each paragraph once. Of notes that grow too long together, the older ones keep their beginning, which says what they are about. */
function mergeNotes(first: string | undefined, second: string | undefined): string | undefined {
  if (!first) return second;
  if (!second || first.split(blankLine).includes(second)) return first;
  const notes = [...first.split(blankLine), second];
  let length = notes.reduce((sum, note) => sum + note.length + blankLine.length, 0);
  for (const [index, note] of notes.slice(0, -1).entries()) {
    if (length <= maxNote) break;
    notes[index] = shortened(note);
    length -= note.length - (notes[index]?.length ?? 0);
  }
  let dropped = 0;
  while (length > maxNote && notes.length > 1) {
    const [oldest = ''] = notes.splice(0, 1);
    length -= oldest.length + blankLine.length;
    dropped += Number(leftOut.exec(oldest)?.[1] ?? 1);
  }
  const gone = `[… ${countOf(dropped, 'earlier note')} left out: tasks.list and chat.read show what I have to do]`;
  return [...(dropped > 0 ? [gone] : []), ...notes].join(blankLine);
}

function shortened(note: string): string {
  if (note.length <= 2 * shortenedChars) return note;
  const rest = (left: number) => `${left} more characters: tasks.list {id} shows a task whole, chat.read a line`;
  return textPortion(note, shortenedChars, rest);
}

function replaceRetryNote(old: string | undefined, note: string): string {
  const kept = (old ?? '').split(blankLine).filter((paragraph) => paragraph.trim() && !isRetryNote(paragraph));
  return [...kept, note].join(blankLine);
}
