import { dropUndefined } from '../../../common/columns.ts';
import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { localDate } from '../../../common/time/local-time.ts';
import { inTurns, type Turns } from '../../../machine/in-turns.ts';
import type { ProviderEntry } from '../calendar-provider.ts';
import { expandRecurrence } from './expand-recurrence.ts';
import { calendarOf, type IcsEvent } from './ics-event.ts';
import { icsLimits, RuleBudget } from './ics-limits.ts';
import { type IcsDuration, type IcsTime, icsTimeOn, instantOn, laterDate, occurrenceKey } from './ics-time.ts';
import { icsMeetingFacts } from './meeting-facts.ts';
import { parseRecurrenceRule, repeatsUnclearly } from './recurrence-rule.ts';

export interface OccurrenceWindow {
  from: number;
  to: number;
  /** The person's zone, for texts that name none. */
  zone: string;
  /** The address of the account that the calendar belongs to: what it declined is left out. */
  self?: string;
  budget?: RuleBudget;
}

interface IcsOccurrences {
  name?: string;
  occurrences: ProviderEntry[];
  /** How many repeat in a way that is not understood: only their first dates are among them. */
  unclear: number;
}

/** An event with those of its series that were changed one by one. */
interface Series {
  uid: string;
  master?: IcsEvent;
  overrides: IcsEvent[];
}

/** Every occurrence in the window, by start. */
export function icsOccurrences(text: string, window: OccurrenceWindow): Promise<IcsOccurrences> {
  return inTurns(occurrencesOf(text, window));
}

export function* occurrencesOf(text: string, given: OccurrenceWindow): Turns<IcsOccurrences> {
  const window = { budget: new RuleBudget(), ...given, self: given.self?.trim().toLowerCase() };
  const { name, events } = yield* calendarOf(text, window.zone);
  let unclear = 0;
  let occurrences: ProviderEntry[] = [];
  for (const series of seriesOf(events)) {
    occurrences.push(...(yield* seriesEntries(series, window)).values());
    if (isUnclear(series, window)) unclear++;
    if (occurrences.length > 4 * icsLimits.occurrences) occurrences = earliest(occurrences);
    yield;
  }
  return dropUndefined({ name, occurrences: earliest(occurrences), unclear });
}

function isUnclear({ master }: Series, { from, to, self }: OccurrenceWindow): boolean {
  if (!master?.rrule || master.cancelled || master.start.at >= to) return false;
  return repeatsUnclearly(master.rrule, master.start, from) && icsMeetingFacts(master, self)?.response !== 'declined';
}

/** As many as are kept, by start. */
export function earliest(entries: ProviderEntry[]): ProviderEntry[] {
  return entries.sort((a, b) => a.startAt - b.startAt || a.endAt - b.endAt).slice(0, icsLimits.occurrences);
}

function seriesOf(events: readonly IcsEvent[]): Iterable<Series> {
  const byUid = new Map<string, Series>();
  for (const event of events) {
    const series = byUid.get(event.uid) ?? { uid: event.uid, overrides: [] };
    if (event.recurrenceId) series.overrides.push(event);
    else series.master = event;
    byUid.set(event.uid, series);
  }
  return byUid.values();
}

type Window = OccurrenceWindow & { budget: RuleBudget };

/** Of several entries with the same id, the last one counts. */
function* seriesEntries({ uid, master, overrides }: Series, window: Window): Turns<Map<string, ProviderEntry>> {
  const entries = new Map<string, ProviderEntry>();
  if (master?.cancelled) return entries;
  const add = (externalId: string, entry: Omit<ProviderEntry, 'externalId'>) => {
    if (isIn(window, entry)) entries.set(externalId, { externalId, ...entry });
  };
  const entryAt = master && entryMaker(master, window.self);
  if (entryAt) {
    const { starts, isSeries } = yield* startsOf(master, window);
    const left = new DateSet([...master.exdates, ...overrides.flatMap(({ recurrenceId }) => recurrenceId ?? [])]);
    for (const start of starts) {
      if (!left.has(start)) add(isSeries ? `${uid}#${occurrenceKey(start)}` : uid, entryAt(start));
      if (entries.size === icsLimits.occurrences) break;
      yield;
    }
  }
  for (const event of overrides) {
    const entry = event.cancelled ? undefined : entryMaker(event, window.self)?.(event.start);
    if (entry && event.recurrenceId) add(`${uid}#${occurrenceKey(event.recurrenceId)}`, entry);
    yield;
  }
  return entries;
}

/** Occurrences that are excluded or changed: by their instant, or all of a date. */
class DateSet {
  readonly #keys: Set<string>;
  /** For all-day series, of which some programs write an excluded date as its midnight. */
  readonly #midnights: Set<string>;

  constructor(times: readonly IcsTime[]) {
    this.#keys = new Set(times.map(occurrenceKey));
    this.#midnights = new Set(times.filter(({ seconds }) => seconds === 0).map(({ date }) => date));
  }

  has(time: IcsTime): boolean {
    const { allDay, date } = time;
    return allDay
      ? this.#midnights.has(date)
      : this.#keys.has(occurrenceKey(time)) || this.#keys.has(date.replaceAll('-', ''));
  }
}

function* startsOf(master: IcsEvent, window: Window): Turns<{ starts: Iterable<IcsTime>; isSeries: boolean }> {
  const { start, rdates } = master;
  const { date, seconds, tz, allDay } = start;
  const rule = master.rrule ? parseRecurrenceRule(master.rrule, start) : undefined;
  const added = rdates.filter(({ at }) => at !== start.at);
  if (!rule) return { starts: [start, ...added], isSeries: rdates.length > 0 };
  const { days, ms } = eventLength(master);
  const lookBack = days + Math.ceil(ms / dayMs) + 1;
  const dates = yield* expandRecurrence({
    rule,
    start: date,
    firstDate: localDate(Math.max(start.at, window.from - lookBack * dayMs), tz),
    lastDate: laterDate(localDate(window.to, tz), 1),
    instantOf: (day) => instantOn(day, seconds, tz),
    budget: window.budget,
  });
  const starts = function* () {
    for (const day of dates) yield icsTimeOn(day, seconds, tz, allDay);
    yield* added;
  };
  return { starts: starts(), isSeries: true };
}

export function eventLength({ start, end, duration }: IcsEvent): IcsDuration {
  if (!start.allDay) return end ? { days: 0, ms: end.at - start.at } : (duration ?? { days: 0, ms: 0 });
  const days = end
    ? (Date.parse(end.date) - Date.parse(start.date)) / dayMs
    : (duration?.days ?? 0) + Math.ceil((duration?.ms ?? 0) / dayMs);
  return { days: Math.max(1, days), ms: 0 };
}

/** Makes the entries of an event's occurrences; nothing when the person declined it. */
function entryMaker(event: IcsEvent, self: string | undefined) {
  const { title, notes } = event;
  const { days, ms } = eventLength(event);
  const meeting = icsMeetingFacts(event, self);
  if (meeting?.response === 'declined') return undefined;
  return ({ allDay, date, seconds, tz, at }: IcsTime): Omit<ProviderEntry, 'externalId'> => {
    // Whole days keep the time on the clock when it changes.
    const endAt = (days > 0 ? instantOn(laterDate(date, days), seconds, tz) : at) + ms;
    return dropUndefined({ startAt: at, endAt, title, notes, ...(allDay ? { allDay } : { tz }), meeting });
  };
}

function isIn({ from, to }: OccurrenceWindow, { startAt, endAt }: TimeSpan): boolean {
  return startAt < to && (endAt > from || (endAt === startAt && startAt >= from));
}
