import { dropUndefined } from '../columns.ts';
import type { NothingElse } from '../nothing-else.ts';
import type { CalledPerson, CallRecord, CallShare, CallStop, CallSummary, GivenMeanwhile } from '../records/call.ts';
import { callParticipants } from './call-participants.ts';
import { heldSince } from './record-devices.ts';

const nothingYet: CallSummary = { in: [], listened: [], stops: [] };

export function withSummary(record: CallRecord, summary: Partial<CallSummary>): CallRecord {
  return { ...record, summary: { ...nothingYet, ...record.summary, ...summary } };
}

/** The person has stopped the work, once more or for the first time. */
export function withStop(record: CallRecord, stop: CallStop): CallRecord {
  const work = stop.work.map((one) => ({ at: stop.at, ...one }));
  return withSummary({ ...record, stop: { ...stop, work } }, { stops: [...(record.summary?.stops ?? []), stop.at] });
}

/** A voice took something on meanwhile. Nothing else that was put on hold has the same time. */
export function withGiven(record: CallRecord, given: GivenMeanwhile, now: number): CallRecord {
  const { stop, summary } = record;
  if (!stop) return record;
  const times = summary?.given ?? [];
  const at = Math.max(now, Math.max(stop.at, ...times) + 1);
  const changed = { ...record, stop: { ...stop, given: [...(stop.given ?? []), { ...given, at }] } };
  return withSummary(changed, { given: [...times, at] });
}

/** Nobody has let it go on. What was asked for meanwhile stands in the chat, and here no longer. */
export function withStopLeft(record: CallRecord): CallRecord {
  if (!record.stop) return record;
  const { given: _, ...stop } = record.stop;
  return { ...record, stop: { ...stop, left: true } };
}

/** They have said something since. */
export function withExplanation(record: CallRecord): CallRecord {
  const { stop } = record;
  return stop ? { ...record, stop: { ...stop, explained: stop.explained + 1 } } : record;
}

export function withShare(record: CallRecord, share: CallShare): CallRecord {
  return { ...record, byPc: [...(record.byPc ?? []).filter(({ pc }) => pc !== share.pc), share] };
}

/** `costUsd` comes on top of what that PC has booked so far. */
export function grownShare({ byPc = [] }: CallRecord, added: Omit<CallShare, 'left'>): CallShare {
  const { pc, costUsd, read, ...others } = added;
  others satisfies NothingElse;
  const before = byPc.find((share) => share.pc === pc);
  const sum = costUsd === undefined ? before?.costUsd : (before?.costUsd ?? 0) + costUsd;
  return dropUndefined<CallShare>({ ...before, pc, costUsd: sum, read: read ?? before?.read });
}

/** That PC leaves the lines to whoever holds the call now. */
export function leavingShare(record: CallRecord, pc: string, lines: readonly string[]): CallShare {
  const before = record.byPc?.find((share) => share.pc === pc);
  const since = heldSince(record);
  const earlier = before?.left?.since === since ? before.left.lines : [];
  return { ...before, pc, left: { since, lines: [...new Set([...earlier, ...lines])] } };
}

/** What other PCs left to the one that holds the call. */
export function leftToHolder(record: CallRecord): string[] {
  const since = heldSince(record);
  return (record.byPc ?? []).flatMap(({ pc, left }) => (left?.since === since && pc !== record.pc ? left.lines : []));
}

/** Whether its agents speak by a live voice now. */
export function withLiveVoice(record: CallRecord, on: boolean): CallRecord {
  const { liveVoice = false, ...rest } = record;
  if (liveVoice === on) return record;
  return on ? { ...rest, liveVoice: on } : rest;
}

/** A person is called into the call. They may have come by themselves meanwhile. */
export function withCalled(record: CallRecord, person: CalledPerson): CallRecord {
  if (callParticipants(record).some(({ personId }) => personId === person.personId)) return record;
  const others = (record.called ?? []).filter(({ memberId }) => memberId !== person.memberId);
  return { ...record, called: [...others, person] };
}

/** The colleague does not come. Their ring stays in the record, for they see later that they were called. */
export function withCallEnd(record: CallRecord, memberId: string, end: CalledPerson['end'], now: number): CallRecord {
  const called = record.called?.map((one) =>
    one.memberId === memberId ? { ...one, end, until: Math.min(one.until, now) } : one,
  );
  return called ? { ...record, called } : record;
}
