import type { CallRecord, CallStop } from '../../../common/records/call.ts';
import { withSummary } from './record-changes.ts';

/**
 * Of two versions of a call, `kept` stands. What was stopped or taken on in the other one stays on hold when `kept` never
 * heard of it: nobody there has let it go on. The times in the summary only grow, so they say what a version has heard of.
 */
export function withUnheardStops(kept: CallRecord, other: CallRecord): CallRecord {
  const stops = union(kept.summary?.stops, other.summary?.stops);
  const given = union(kept.summary?.given, other.summary?.given);
  const heardOf = new Set([...(kept.summary?.stops ?? []), ...(kept.summary?.given ?? [])]);
  if ([...stops, ...given].every((at) => heardOf.has(at))) return kept;
  const stop = joinStops(kept.stop, other.stop, heardOf);
  return { ...withSummary(kept, { stops, ...(given.length > 0 && { given }) }), ...(stop && { stop }) };
}

function union(a: readonly number[] = [], b: readonly number[] = []): number[] {
  return [...new Set([...a, ...b])].sort((one, another) => one - another);
}

function joinStops(
  kept: CallStop | undefined,
  other: CallStop | undefined,
  heardOf: ReadonlySet<number>,
): CallStop | undefined {
  if (!other || (other.left && kept)) return kept;
  const isNew = ({ at = other.at }) => !heardOf.has(at);
  const [work, given] = [other.work.filter(isNew), (other.given ?? []).filter(isNew)];
  if (work.length === 0 && given.length === 0) return kept;
  if (!kept || kept.left) {
    // The stop during which it was taken on is over.
    const notBegun = given.map(({ text: _, ...one }) => ({ ...one, ran: false, parts: [], doing: '' }));
    return { ...other, explained: 0, work: work.length > 0 ? work : notBegun, given };
  }
  const stopped = new Set(kept.work.map(({ agentId }) => agentId));
  return {
    ...kept,
    at: Math.max(kept.at, other.at),
    work: [...kept.work, ...work.filter(({ agentId }) => !stopped.has(agentId))],
    ...(given.length > 0 && { given: [...(kept.given ?? []), ...given] }),
  };
}
