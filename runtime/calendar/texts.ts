import {
  type CalendarKind,
  calendarKindFacts,
  type SignInKind,
  signInKinds,
} from '../../common/connectors/calendar-kinds.ts';
import { OstrelError } from '../../common/errors.ts';
import { listText } from '../../common/text/present-texts.ts';
import { HttpFailure } from '../net/outgoing/http-json.ts';
import { ReconnectNeeded } from '../outside/reconnect-needed.ts';
import type { Services } from '../services.ts';

export const noFreeBusyText =
  "No connected calendar here tells other people's free/busy (Outlook / Microsoft 365 does).";

/** Where this build has no app to sign in with, only a link that is read only could be connected. */
export function connectHint(canSignIn: (kind: SignInKind) => boolean): string {
  const kinds = signInKinds.filter(canSignIn);
  const names = [...kinds.map((kind) => calendarKindFacts(kind).account), 'iCloud'];
  return `Connect ${listText(names, 'or')} first: calendar.connect with ${listText([...kinds, 'caldav'], 'or')}.`;
}

export function kindLabel(kind: CalendarKind): string {
  return calendarKindFacts(kind).name;
}

export function signInExpired(kind: CalendarKind): ReconnectNeeded {
  return new ReconnectNeeded(`${calendarKindFacts(kind).account} sign-in expired. Connect again.`);
}

/**
 * What a calendar is connected with. One that is gone and one that this PC can't read any more are mended in different ways.
 */
export async function storedAccess(
  { secrets }: Pick<Services, 'secrets'>,
  secretId: string | undefined,
  what: 'link' | 'sign-in',
  host?: string,
): Promise<string> {
  if (secretId && secrets.store.secret(secretId)) return secrets.use(secretId, 'system', host);
  throw notStored(what);
}

export function notStored(what: 'link' | 'sign-in'): OstrelError {
  const text = `The calendar ${what} is no longer stored. Remove the calendar and add it again.`;
  return new OstrelError('not_found', text);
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
