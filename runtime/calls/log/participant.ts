import { dropUndefined } from '../../../common/columns.ts';
import type { CallParticipant } from '../../../common/records/call.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import type { CallSeat } from '../call-seat.ts';

/** How a device of this PC stands in the records of calls. */
export function participantOf(
  { settings, pcs }: Pick<Services, 'settings' | 'pcs'>,
  { key, name, personId }: CallSeat,
): CallParticipant {
  const person = firstChars(settings.get().profile.name.trim(), 60);
  return dropUndefined({
    ...{ participant: `device:${key}`, name, pc: pcs.self()?.id },
    person: person || undefined,
    personId: personId || undefined,
  });
}
