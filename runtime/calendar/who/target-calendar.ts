import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { SharedCalendar } from '../../../common/records/calendar-list.ts';
import { knows } from '../../devices/known-since.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { askPcCalendar } from '../peers/ask-pc-calendar.ts';
import { withOwnPcs } from '../peers/with-own-pcs.ts';
import { noFreeBusyText } from '../texts.ts';
import type { BusyAnswer } from './busy-answer.ts';
import { calendarHere, sharedEntries, workingHours } from './calendar-here.ts';
import type { CalendarTarget } from './calendar-who.ts';

const maxEntries = 200;

export interface CalendarQuestion {
  from: number;
  to: number;
  signal?: AbortSignal;
}

export async function targetCalendar(
  services: Services,
  target: CalendarTarget,
  { from, to, signal }: CalendarQuestion,
): Promise<BusyAnswer> {
  switch (target.where) {
    case 'here': {
      const here = calendarHere(services, target.ownerId, from, to, target.room);
      return target.ownerId === humanId ? withOwnPcs(services, here, { from, to, signal }) : here;
    }
    case 'address':
      return addressFreeBusy(services, target.address, from, to);
    case 'linked':
      return askPcCalendar(services, target, { op: 'busy', from, to }, signal);
    default:
      throw new OstrelError('not_found', target.reason);
  }
}

/** Lists somebody's calendar for the person. One that cannot be reached says why, and is no failure. */
export async function listTargetCalendar(
  services: Services,
  target: CalendarTarget,
  question: CalendarQuestion,
): Promise<SharedCalendar> {
  if (target.where === 'none') {
    const note = `No calendar of ${target.name} is reachable from this PC – their own PC is not linked here.`;
    return { reachable: false, note, entries: [] };
  }
  try {
    const { tz, busy, entries } = await listed(services, target, question);
    const shown = entries ?? busy.map((span) => ({ title: 'Busy', ...span, kind: 'event' as const }));
    return { reachable: true, tz, entries: shown.sort((a, b) => a.startAt - b.startAt).slice(0, maxEntries) };
  } catch (error) {
    return { reachable: false, note: whyUnreachable(error), entries: [] };
  }
}

async function listed(services: Services, target: CalendarTarget, question: CalendarQuestion): Promise<BusyAnswer> {
  const { from, to, signal } = question;
  if (target.where === 'linked') {
    const pc = services.pcs.store.get(target.deviceId);
    // An older app tells what a member does in their own time.
    const isOpen = pc !== undefined && services.pcs.memberAt(pc) !== undefined && !knows(pc, 'ownTime');
    return askPcCalendar(services, target, { op: isOpen ? 'busy' : 'list', from, to }, signal);
  }
  const answer = await targetCalendar(services, target, question);
  return target.where === 'here' ? { ...answer, entries: sharedEntries(services, target.ownerId, question) } : answer;
}

export function whyUnreachable(error: unknown): string {
  return error instanceof OstrelError ? error.message : 'not reachable right now';
}

/** When somebody outside the company is busy, as one of the person's connected calendars can tell. */
async function addressFreeBusy(services: Services, address: string, from: number, to: number): Promise<BusyAnswer> {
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
