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
  const work = onePerAgent(standing('work'));
  const given = firstOfEach(standing('given'), ({ at }) => at);

  const stops = [kept.stop, other.stop].filter((stop) => stop !== undefined);
  const open = stops.filter(({ left }) => !left);
  const [stop] = open;
  if (!stop || work.length + given.length === 0) return stops.find(({ left }) => left);
  // The stop during which it was taken on may be over.
  const notBegun = given.map(({ text: _, ...one }) => ({ ...one, ran: false, parts: [], doing: '' }));
  const { given: _, ...rest } = stop;
  return {
    ...rest,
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
  const eachTime = ({ also = [], ...one }: Dated<CallStoppedWork>) => [one, ...also.map((at) => ({ ...one, at }))];
  return { work: stop.work.map(dated).flatMap(eachTime), given: (stop.given ?? []).map(dated), heardOf };
}

/** Its work may have been stopped in both, and be let go on in one alone. */
function onePerAgent(work: readonly Dated<CallStoppedWork>[]): Dated<CallStoppedWork>[] {
  return firstOfEach(work, ({ agentId }) => agentId).map((first) => {
    const same = work.filter(({ agentId }) => agentId === first.agentId);
    const also = union(same.flatMap(({ at }) => (at === first.at ? [] : at)));
    const begun = [...new Set(same.flatMap((one) => one.begun ?? []))].sort();
    return { ...first, ...(also.length > 0 && { also }), ...(begun.length > 0 && { begun }) };
  });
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
