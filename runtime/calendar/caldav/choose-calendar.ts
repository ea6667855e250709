import { throwBadRequest } from '../../../common/errors.ts';
import type { CalendarSource, CalendarSourceView } from '../../../common/records/calendar-source.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import type { CalendarSourceRepo } from '../sources/calendar-source-repo.ts';
import { readDavState } from './dav-account.ts';

/** A path may name the account, so others get this in its place. */
function idOf(path: string): string {
  return sha256Hex(path).slice(0, 12);
}

/** Nothing where there is no choice. */
export function calendarsToChoose(
  sources: CalendarSourceRepo,
  { id }: CalendarSource,
): CalendarSourceView['calendars'] {
  const { writable = {}, writeHref } = readDavState(sources.state(id));
  const calendars = Object.entries(writable).map(([path, name]) => ({
    id: idOf(path),
    name,
    takesNew: path === writeHref,
  }));
  return calendars.length > 1 ? calendars : undefined;
}

/** New appointments go there from now on. */
export function chooseCalendar(
  { clock }: Pick<Services, 'clock'>,
  sources: CalendarSourceRepo,
  { id }: CalendarSource,
  calendarId: string,
): void {
  const state = sources.state(id);
  const writeHref = Object.keys(readDavState(state).writable ?? {}).find((path) => idOf(path) === calendarId);
  if (!writeHref) throwBadRequest('The account has no such calendar to write to; read it again.');
  sources.setState(id, { ...state, writeHref }, clock.now());
}
