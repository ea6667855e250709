import { callParticipants } from '../../../common/calls/call-participants.ts';
import { humanId } from '../../../common/ids.ts';
import type { CallParticipant, CallRecord, LiveCallPerson, LiveCallState } from '../../../common/records/call.ts';

/** The people of a call with their devices, the PC's owner always among them. */
export function callPeople(record: CallRecord, owner: { name: string; personId?: string }): LiveCallPerson[] {
  const hasEnded = record.endedAt !== undefined;
  const isOwner = ({ person, personId }: CallParticipant) =>
    personId && owner.personId ? personId === owner.personId : !person || person === owner.name;
  const state = hasEnded ? 'left' : 'in';
  const people = new Map<string, LiveCallPerson>();
  for (const entry of callParticipants(hasEnded ? { ...record, holderOut: undefined } : record)) {
    const person = isOwner(entry) ? { id: humanId, name: owner.name } : otherPerson(entry);
    const devices = [...(people.get(person.id)?.devices ?? []), entry.name];
    people.set(person.id, { ...person, state, devices });
  }
  const others = [...people.values()];
  return people.has(humanId) ? others : [{ id: humanId, name: owner.name, state: 'left', devices: [] }, ...others];
}

/** The PC's owner is in the call now. */
export function hasOwner({ state }: { state: Pick<LiveCallState, 'people'> }): boolean {
  return state.people.some((person) => person.id === humanId && person.state === 'in');
}

function otherPerson({ person, name }: CallParticipant): { id: string; name: string } {
  return { id: `leg:${person ?? name}`, name: person ?? name };
}
