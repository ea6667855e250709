import { dropUndefined } from '../columns.ts';
import type { CallParticipant, CallRecord } from '../records/call.ts';
import { type CallDevice, type CallPersonId, callKey } from './call-ids.ts';
import { callParticipants, isProgram } from './call-participants.ts';

/** Where a device is: at this PC, at another one of the person's, or a colleague's. Nothing when it is out of reach. */
export type Reach = (device: CallParticipant) => 'here' | 'own' | 'colleagues' | undefined;

/**
 * The call after its holder has left: another device of the person carries it on; among colleagues alone it stays open
 * for them; with nobody left it has ended.
 */
export function withoutHolder(record: CallRecord, reach: Reach, now: number): CallRecord {
  const joined = (record.joined ?? []).filter((device) => !isProgram(device));
  const nearest = (where: 'here' | 'own') => joined.find((device) => reach(device) === where);
  const next = nearest('here') ?? nearest('own');
  if (next) return heldBy(record, next, now);
  return joined.some((device) => reach(device)) ? { ...record, holderOut: true } : { ...record, endedAt: now };
}

export function heldBy(record: CallRecord, device: CallParticipant, now: number): CallRecord {
  const { pc, person, personId, memberId, holderOut, ...rest } = record;
  // The clocks of two PCs differ.
  const since = Math.max(now, heldSince(record) + 1);
  return withJoined({ ...rest, ...device, heldSince: since }, (key) => key !== callKey(device));
}

export function heldSince({ heldSince, startedAt }: CallRecord): number {
  return heldSince ?? startedAt;
}

export function withJoining(record: CallRecord, device: CallParticipant): CallRecord {
  return withArrived({ ...record, joined: [...(record.joined ?? []), device] }, device.personId);
}

/** Whoever was called into the call and has come rings no more, also not once they have left again. */
export function withArrived(record: CallRecord, personId: CallPersonId | undefined): CallRecord {
  const called = record.called?.filter((one) => one.personId !== personId);
  const met = record.met || hasSeveralPeople(record) || undefined;
  return dropUndefined({ ...record, called: called?.length ? called : undefined, met });
}

/** Ends the call when this was the last of its people: a program that holds it would talk on, at their cost. */
export function withLeaving(record: CallRecord, device: CallParticipant, now: number): CallRecord {
  const rest = withJoined(record, (key) => key !== callKey(device));
  return callParticipants(rest).every(isProgram) ? { ...rest, endedAt: now } : rest;
}

export function hasSeveralPeople(record: CallRecord): boolean {
  return new Set(callParticipants(record).map(({ personId, participant }) => personId ?? participant)).size > 1;
}

/** Nobody is with them, nor may still come. */
export function isAlone(record: CallRecord): boolean {
  return !hasSeveralPeople(record) && !record.called?.some(({ end }) => end === undefined);
}

/** Somebody has left a call between two people: it is over for the other one, too. */
export function withoutOneOfTwo(record: CallRecord, now: number): CallRecord {
  return record.endedAt === undefined && isAlone(record) ? { ...record, endedAt: now } : record;
}

function withJoined(record: CallRecord, stays: (key: CallDevice) => boolean): CallRecord {
  const joined = record.joined?.filter((device) => stays(callKey(device)));
  return dropUndefined({ ...record, joined: joined?.length ? joined : undefined });
}
