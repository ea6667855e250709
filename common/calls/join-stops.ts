import type { CallRecord, CallStop, CallStoppedWork, GivenMeanwhile } from '../records/call.ts';
import { withSummary } from './record-changes.ts';

type Dated<Item> = Item & { at: number };

/** What is on hold in one version of a call. The times in its summary only grow: they say what it has ever heard of. */
interface OnHold {
  work: Dated<CallStoppedWork>[];
  given: Dated<GivenMeanwhile>[];
  heardOf: ReadonlySet<number>;
}

/**
 * Of two versions of a call, `kept` stands. But what was stopped in either, or taken on meanwhile, is on hold until one of
 * them has heard of it and holds it no more: there it was let go on.
 */
export function withStopsOf(other: CallRecord, kept: CallRecord): CallRecord {
  const stops = union(kept.summary?.stops, other.summary?.stops);
  const given = union(kept.summary?.given, other.summary?.given);
  if (stops.length === 0) return kept;
  const { stop: _, ...record } = withSummary(kept, { stops, ...(given.length > 0 && { given }) });
  const stop = joinStops(kept, other);
  return stop ? { ...record, stop } : record;
}

function joinStops(kept: CallRecord, other: CallRecord): CallStop | undefined {
  const versions = [onHold(kept), onHold(other)];
  const standing = <List extends 'work' | 'given'>(list: List) =>
    versions
      .flatMap((version): OnHold[List][number][] => version[list])
      .filter((item) =>
        versions.every(({ heardOf, [list]: held }) => !heardOf.has(item.at) || held.some((one) => isSame(one, item))),
      );
  const work = firstOfEach(standing('work'), ({ agentId }) => agentId);
  const given = firstOfEach(standing('given'), ({ at }) => at);

  const stops = [kept.stop, other.stop].filter((stop) => stop !== undefined);
  const open = stops.filter(({ left }) => !left);
  const [stop] = open;
  if (!stop || work.length + given.length === 0) return stops.find(({ left }) => left);
  // The stop during which it was taken on may be over.
  const notBegun = given.map(({ text: _, ...one }) => ({ ...one, ran: false, parts: [], doing: '' }));
  return {
    ...stop,
    at: Math.max(...open.map(({ at }) => at)),
    explained: stop === kept.stop ? stop.explained : 0,
    work: work.length > 0 ? work : notBegun,
    ...(given.length > 0 && { given }),
  };
}

function onHold({ stop, summary }: CallRecord): OnHold {
  const heardOf = new Set([...(summary?.stops ?? []), ...(summary?.given ?? [])]);
  if (!stop || stop.left) return { work: [], given: [], heardOf };
  const dated = <Item extends { at?: number }>(item: Item) => ({ ...item, at: item.at ?? stop.at });
  return { work: stop.work.map(dated), given: (stop.given ?? []).map(dated), heardOf };
}

function isSame(a: Pick<CallStoppedWork, 'agentId' | 'at'>, b: typeof a): boolean {
  return a.agentId === b.agentId && a.at === b.at;
}

function union(a: readonly number[] = [], b: readonly number[] = []): number[] {
  return [...new Set([...a, ...b])].sort((one, another) => one - another);
}

function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => unknown): Item[] {
  return items.filter((item, at) => items.findIndex((one) => keyOf(one) === keyOf(item)) === at);
}
