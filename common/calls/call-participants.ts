import { eachField } from '../columns.ts';
import type { CallParticipant, CallRecord } from '../records/call.ts';
import { listText } from '../text/present-texts.ts';
import { type CallDevice, callKey } from './call-ids.ts';

type Attended = CallParticipant & Pick<CallRecord, 'holderOut' | 'joined'>;

const programParticipant = 'device:audio-port';

/** It brings somebody's sound in through a PC's Audio Port, and is no device that a person could answer at. */
export function isProgram({ participant }: Partial<CallParticipant> = {}): boolean {
  return participant === programParticipant;
}

export function callParticipants(call: Attended): CallParticipant[] {
  const { participant, name, pc, person, personId, memberId, holderOut, joined = [] } = call;
  return holderOut ? joined : [eachField({ participant, name, pc, person, personId, memberId }), ...joined];
}

export function isCallParticipant(call: Attended, key: CallDevice): boolean {
  return callParticipants(call).some((entry) => callKey(entry) === key);
}

/** "Ada, Ben and Cleo". Among several people, each goes by the person's name and not the device's. */
export function callNames(call: Attended): string {
  const entries = callParticipants(call);
  const severalPeople = new Set(entries.map(({ person }) => person)).size > 1;
  const names = [...new Set(entries.map(({ person, name }) => (severalPeople && person) || name))];
  return listText(names);
}
