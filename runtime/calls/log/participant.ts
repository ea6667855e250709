import { callPerson } from '../../../common/calls/call-ids.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { CallParticipant } from '../../../common/records/call.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { sourceName } from '../../visibility/whose-voice.ts';
import type { CallSeat } from '../call-seat.ts';

/** How a device of this PC stands in the records of calls. These alone say who is in a call. */
export function participantOf(
  { settings, pcs }: Pick<Services, 'settings' | 'pcs'>,
  { key, name, personId, stranger }: CallSeat,
): CallParticipant {
  const person = stranger === undefined ? firstChars(settings.get().profile.name.trim(), 60) : sourceName(stranger);
  return dropUndefined({
    participant: `device:${key}`,
    name,
    pc: pcs.self()?.id,
    person: person || undefined,
    personId: stranger === undefined ? personId : callPerson(stranger),
  });
}
