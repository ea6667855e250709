// How two PCs' changes of the parts of settings and passwords are dated and merged. For the rows of shared tables,
// `runtime/sync/parts` does that.
import { isDeepStrictEqual } from 'node:util';
import { canonicalJson } from '../../../common/canonical-json.ts';
import { isGiven, ownValue } from '../../../common/json.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import type { Services } from '../../services.ts';

/** A setting with the time of its last change. Null: it was taken back. */
export interface Dated {
  value: unknown;
  /** Below 0 for one from before the PCs knew each other: there the device that is in the company for longer counts. */
  at: number;
}

export type DatedValues = Record<string, Dated>;

const maxRemoved = 200;
/** A later edit has to beat the merges that other PCs made of the one before. */
const editStep = 10;

export function isLater(a: Dated | undefined, b: Dated | undefined): boolean {
  if (!a || !b) return a !== undefined;
  return (a.at - b.at || compareText(canonicalJson(a.value), canonicalJson(b.value))) > 0;
}

/** Of each setting the later value, so that two PCs which changed different ones keep both. */
export function laterOf(a: DatedValues, b: DatedValues): DatedValues {
  const merged = Object.fromEntries(
    [...new Set([...Object.keys(a), ...Object.keys(b)])].map((name) => {
      const [one, other] = [ownValue(a, name), ownValue(b, name)] as [Dated | undefined, Dated | undefined];
      return [name, isLater(one, other) ? one : other];
    }),
  ) as DatedValues;
  return withoutOldRemovals(merged);
}

/** Whether a setting of `a` is newer than in `b`. */
export function addsTo(a: DatedValues, b: DatedValues): boolean {
  return Object.entries(a).some(([name, dated]) => isLater(dated, ownValue(b, name) as Dated | undefined));
}

export function isUnset(value: unknown): boolean {
  return !isGiven(value) || value === '' || (typeof value === 'object' && Object.keys(value as object).length === 0);
}

export function withoutOldRemovals(values: DatedValues): DatedValues {
  const removed = Object.entries(values).filter(([, { value }]) => value === null);
  if (removed.length <= maxRemoved) return values;
  const old = removed
    .sort(([, a], [, b]) => b.at - a.at)
    .slice(maxRemoved)
    .map(([name]) => name);
  return Object.fromEntries(Object.entries(values).filter(([name]) => !old.includes(name)));
}

type Times = Record<string, number>;
/** By name, a text that is another one for each value; empty for none. */
export type Prints = Record<string, string>;
type Noted = Record<string, { at: number; h: string }>;

/** When each part of a record changed here. A record whose parts change by themselves is merged part by part. */
export class ChangeTimes {
  constructor(
    private readonly services: Pick<Services, 'kv' | 'numbers' | 'clock'>,
    private readonly namespace: string,
  ) {}

  /** `seen`: what others have said of a part since, which an edit here replaces. */
  of(key: string, prints: Prints, seen: Times = {}): Times {
    const { kv, clock } = this.services;
    const noted = kv.get<Noted>(this.namespace, key);
    const times: Times = {};
    let first: number | undefined;
    for (const name of new Set([...Object.keys(prints), ...Object.keys(noted ?? {})])) {
      const [h, before] = [prints[name] ?? '', noted?.[name]];
      if (before?.h === h) times[name] = before.at;
      else if (before) times[name] = Math.max(clock.now(), before.at + editStep, (seen[name] ?? 0) + editStep);
      else if (h !== '' && noted) times[name] = clock.now();
      else if (h !== '') times[name] = first ??= this.#fromBefore();
    }
    return times;
  }

  note(key: string, prints: Prints, times: Times = this.of(key, prints)): void {
    const { kv, clock } = this.services;
    const noted = Object.fromEntries(Object.entries(times).map(([name, at]) => [name, { at, h: prints[name] ?? '' }]));
    if (!isDeepStrictEqual(noted, kv.get(this.namespace, key))) kv.set(this.namespace, key, noted, clock.now());
  }

  /** These parts are no longer the record's. Gives those that are still as they were noted: an edit since is somebody else's. */
  takeOut(key: string, prints: Prints, isTaken: (name: string) => boolean): Times {
    const { kv, clock } = this.services;
    const noted = Object.entries(kv.get<Noted>(this.namespace, key) ?? {});
    const taken = noted.filter(([name]) => isTaken(name));
    if (taken.length === 0) return {};
    kv.set(this.namespace, key, Object.fromEntries(noted.filter(([name]) => !isTaken(name))), clock.now());
    return Object.fromEntries(taken.flatMap(([name, { at, h }]) => (h === (prints[name] ?? '') ? [[name, at]] : [])));
  }

  isNoted(key: string): boolean {
    return this.services.kv.has(this.namespace, key);
  }

  /** Whether something is otherwise than it was noted. */
  isNews(key: string, prints: Prints): boolean {
    const noted = this.services.kv.get<Noted>(this.namespace, key);
    return noted !== undefined && Object.entries(this.of(key, prints)).some(([name, at]) => noted[name]?.at !== at);
  }

  forget(key: string): void {
    this.services.kv.delete(this.namespace, key);
  }

  /** The longer a device is in the company, the later: what it had before the PCs met stands against a newcomer's. */
  #fromBefore(): number {
    const { numbers, clock } = this.services;
    return -(numbers.device(numbers.self()?.device ?? 0)?.addedAt ?? clock.now());
  }
}
