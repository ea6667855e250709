import { callParticipants } from '../../../common/calls/call-participants.ts';
import { humanId } from '../../../common/ids.ts';
import type {
  CalledPerson,
  CallParticipant,
  CallRecord,
  LiveCallPerson,
  LiveCallState,
} from '../../../common/records/call.ts';
import type { CallTeam } from './hub-needs.ts';

/** The people of a call with their devices, the PC's owner always among them, and those who are called into it. */
export function callPeople(
  record: CallRecord,
  { id: ownId = humanId, ...owner }: ReturnType<CallTeam['person']>,
  now: number,
): LiveCallPerson[] {
  const hasEnded = record.endedAt !== undefined;
  const isOwner = ({ person, personId }: CallParticipant) =>
    personId && owner.personId ? personId === owner.personId : !person || person === owner.name;
  const state = hasEnded ? 'left' : 'in';
  const people = new Map<string, LiveCallPerson>();
  for (const entry of callParticipants(hasEnded ? { ...record, holderOut: undefined } : record)) {
    const person = isOwner(entry) ? { id: ownId, name: owner.name } : otherPerson(entry);
    const devices = [...(people.get(person.id)?.devices ?? []), entry.name];
    people.set(person.id, { ...person, state, devices });
  }
  const came = [...people.values()];
  const rung = (record.called ?? []).flatMap((called): LiveCallPerson[] => {
    const { memberId: id, name, devices, until, end } = called;
    const isOver = hasEnded || end !== undefined || until <= now || isAmong(callParticipants(record), called);
    return isOver ? [] : [{ id, name, state: 'ringing', devices }];
  });
  const all = [...came, ...rung];
  return all.some(({ id }) => id === ownId)
    ? all
    : [{ id: ownId, name: owner.name, state: 'left', devices: [] }, ...all];
}

/** Whether that person is at one of these devices. Only one of an older version is known by the name alone. */
export function isAmong(
  devices: readonly CallParticipant[],
  { personId, name }: Pick<CalledPerson, 'personId' | 'name'>,
): boolean {
  return devices.some((device) =>
    device.personId ? device.personId === personId : (device.person ?? device.name) === name,
  );
}

/** The PC's owner is in the call now. */
export function hasOwner({ state }: { state: Pick<LiveCallState, 'people'> }, ownId: string): boolean {
  return state.people.some((person) => person.id === ownId && person.state === 'in');
}

function otherPerson({ memberId, person, name }: CallParticipant): { id: string; name: string } {
  return { id: memberId ?? `leg:${person ?? name}`, name: person ?? name };
}
