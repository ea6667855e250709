import type { CallRecord, CallStop, CallStoppedWork, GivenMeanwhile } from '../../../common/records/call.ts';
import { withSummary } from './record-changes.ts';

/** What is on hold in one version of a call. The times in its summary only grow: they say what it has ever heard of. */
interface OnHold {
  work: CallStoppedWork[];
  given: GivenMeanwhile[];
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

function union(a: readonly number[] = [], b: readonly number[] = []): number[] {
  return [...new Set([...a, ...b])].sort((one, another) => one - another);
}

function joinStops(kept: CallRecord, other: CallRecord): CallStop | undefined {
  const [a, b] = [onHold(kept), onHold(other)];
  const work = [...stillHeld(a.work, b, 'work'), ...stillHeld(b.work, a, 'work')];
  const given = [...stillHeld(a.given, b, 'given'), ...stillHeld(b.given, a, 'given')];
  const left = [kept.stop, other.stop].find((stop) => stop?.left);
  const open = [kept.stop, other.stop].filter((stop) => stop !== undefined && !stop.left) as CallStop[];
  const [stop] = open;
  if (!stop || work.length + given.length === 0) return left;
  // The stop during which it was taken on may be over.
  const notBegun = given.map(({ text: _, ...one }) => ({ ...one, ran: false, parts: [], doing: '' }));
  return {
    ...stop,
    at: Math.max(...open.map(({ at }) => at)),
    explained: kept.stop === stop ? stop.explained : 0,
    work: firstOfEach(work.length > 0 ? work : notBegun, ({ agentId }) => agentId),
    ...(given.length > 0 && { given: firstOfEach(given, ({ at }) => at) }),
  };
}

function onHold({ stop, summary }: CallRecord): OnHold {
  const heardOf = new Set([...(summary?.stops ?? []), ...(summary?.given ?? [])]);
  if (!stop || stop.left) return { work: [], given: [], heardOf };
  const dated = <Item extends { at?: number }>(item: Item) => ({ ...item, at: item.at ?? stop.at });
  return { work: stop.work.map(dated), given: (stop.given ?? []).map(dated), heardOf };
}

function stillHeld<Item extends Pick<CallStoppedWork, 'agentId' | 'at'>>(
  items: readonly Item[],
  there: OnHold,
  list: 'work' | 'given',
): Item[] {
  const holds = ({ agentId, at }: Item) => there[list].some((one) => one.agentId === agentId && one.at === at);
  return items.filter((item) => !there.heardOf.has(item.at ?? 0) || holds(item));
}

function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => unknown): Item[] {
  const keys = new Set();
  return items.filter((item) => !keys.has(keyOf(item)) && keys.add(keyOf(item)));
}
