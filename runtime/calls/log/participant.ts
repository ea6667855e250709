import { callPerson } from '../../../common/calls/call-ids.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { CallParticipant } from '../../../common/records/call.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { knownMemberName } from '../../visibility/member-names.ts';
import { sourceName } from '../../visibility/whose-voice.ts';
import type { CallSeat } from '../call-seat.ts';

/** How a device of this PC stands in the records of calls. These alone say who is in a call. */
export function participantOf(
  services: Pick<Services, 'settings' | 'agents' | 'people' | 'pcs'>,
  { key, name, personId, stranger }: CallSeat,
): CallParticipant {
  const { pcs } = services;
  const here = () => firstChars(knownMemberName(services, pcs.person()) ?? '', 60);
  const person = stranger === undefined ? here() : sourceName(stranger);
  return dropUndefined({
    participant: `device:${key}`,
    name,
    pc: pcs.self()?.id,
    person: person || undefined,
    personId: stranger === undefined ? personId : callPerson(stranger),
  });
}
