import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { noFreeBusyText } from '../texts.ts';
import type { BusyAnswer } from './busy-answer.ts';
import { workingHours } from './calendar-here.ts';

/** When somebody outside the company is busy, as one of the person's connected calendars can tell. */
export async function addressFreeBusy(
  services: Services,
  address: string,
  from: number,
  to: number,
): Promise<BusyAnswer> {
  const answers = await services.calendarSources.meetings.freeBusy(humanId, [address], from, to);
  const answer = answers.find((one) => one.address.toLowerCase() === address);
  if (!answer || !('busy' in answer)) throw new OstrelError('unavailable', answer?.unknown || noFreeBusyText);
  return {
    tz: personZone(services),
    hours: workingHours(services),
    bufferMin: 0,
    busy: answer.busy,
    fixed: [],
  };
}
