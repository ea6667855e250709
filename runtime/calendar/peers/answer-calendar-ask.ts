import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, type JsonObject, trimmed } from '../../../common/json.ts';
import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import { type Device, isOtherPc } from '../../../common/records/device.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';
import type { BusyAnswer } from '../who/busy-answer.ts';
import { bookedFrom, calendarHere, sharedEntries } from '../who/calendar-here.ts';
import { isSpanWithin, someCalendar } from './ask-pc-calendar.ts';
import { withOwnPcs } from './with-own-pcs.ts';

const maxTitle = 120;
const maxBookedDays = 14;
const maxAskedDays = 31;
const maxEntries = 300;

export function registerCalendarAsk(services: Services): void {
  const answer = (request: unknown, callerId: string) => answerCalendarAsk(services, request, callerId);
  services.devices.register('calendar.ask', answer);
}

/** What a linked PC learns of the person's calendar here, and the appointments it may make in it. */
export async function answerCalendarAsk(services: Services, request: unknown, callerId: string) {
  const caller = services.pcs.store.get(callerId);
  if (!caller || !isOtherPc(caller) || caller.status === 'revoked') {
    throw new OstrelError('forbidden', 'Calendar requests come only from linked PCs.');
  }
  const { op, from, to, ...sent } = asObject(request);
  if (op === 'add') return book(services, sent, caller);
  if (op !== 'busy' && op !== 'list') throwBadRequest('Unknown calendar request.');

  const span = { startAt: from, endAt: to };
  if (!isSpanWithin(maxAskedDays, span)) throwBadRequest(`Give from and to (at most ${maxAskedDays} days).`);
  await services.calendarSources.freshen();
  const here = calendarHere(services, humanId, span.startAt, span.endAt);
  const asked = { from: span.startAt, to: span.endAt };
  const connects = () => services.calendarSources.list(humanId).some(({ visible }) => visible) || undefined;
  // To a partner it is somebody else's calendar, though both keep the company.
  const isTheirs = services.pcs.of(services.pcs.person()).some(({ id }) => id === caller.id);
  // The person's own PCs ask each of them.
  const all = isTheirs ? here : await withOwnPcs(services, here, asked);
  const answer = isTheirs ? { ...here, connects: connects() } : forOthers(all);
  const role = services.pcs.roleOf(caller);
  // An employee's PC hears when its manager is busy, never with what.
  if (op === 'busy' || role === 'employee') return answer;
  const entries = sharedEntries(services, humanId, asked, { forCompany: !isTheirs });
  const isHere = ({ startAt, endAt }: TimeSpan) =>
    here.busy.some((span) => span.startAt === startAt && span.endAt === endAt);
  const elsewhere = all.busy.filter((span) => !isHere(span)).map((span) => ({ title: 'Busy', ...span, kind: 'event' }));
  return { ...answer, entries: [...entries, ...elsewhere].slice(0, maxEntries) };
}

function forOthers({ unread, ...answer }: BusyAnswer): BusyAnswer {
  return unread ? { ...answer, unread: [someCalendar] } : answer;
}

async function book(services: Services, sent: JsonObject, caller: Device) {
  const title = firstChars(firstLine(trimmed(sent.title)), maxTitle);
  if (!title || !isSpanWithin(maxBookedDays, sent)) {
    throwBadRequest(`An appointment needs a title, startAt and endAt (at most ${maxBookedDays} days).`);
  }
  refuseFlood(services, services.pcs.memberAt(caller) ?? '', 'appointments');
  const { startAt, endAt } = sent;
  const text = `${title}\nBooked from ${caller.name}`;
  const { event } = await services.calendar.add({ text, startAt, endAt, kind: 'event' }, bookedFrom(caller.id));
  return { ...forOthers(calendarHere(services, humanId, startAt, endAt)), event: { id: event.id, startAt, endAt } };
}
