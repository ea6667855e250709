import { type CalendarKind, calendarKindFacts } from '../../common/connectors/calendar-kinds.ts';
import { OstrelError } from '../../common/errors.ts';
import { HttpFailure } from '../net/outgoing/http-json.ts';
import { ReconnectNeeded } from '../outside/reconnect-needed.ts';

export const connectHint =
  'Connect Google, Microsoft or iCloud first: calendar.connect with google, microsoft or caldav.';
export const noFreeBusyText =
  "No connected calendar here tells other people's free/busy (Outlook / Microsoft 365 does).";

export function kindLabel(kind: CalendarKind): string {
  return calendarKindFacts(kind).name;
}

export function signInExpired(kind: CalendarKind): ReconnectNeeded {
  return new ReconnectNeeded(`${calendarKindFacts(kind).account} sign-in expired. Connect again.`);
}

/** Why reading or writing a connected calendar failed, for the person and for agents. */
export function failureText(error: unknown, kind: CalendarKind, done: 'read' | 'written'): string {
  if (error instanceof OstrelError) return error.message;
  if (error instanceof HttpFailure) return `${kindLabel(kind)} answered with HTTP ${error.status}.`;
  return `${kindLabel(kind)} could not be ${done}.`;
}

/** What a log says of such a failure: never its words, which may hold an address. */
export function failureCode(error: unknown): string | number {
  if (error instanceof OstrelError) return error.code;
  return error instanceof HttpFailure ? error.status : 'error';
}
