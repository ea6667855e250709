import { OstrelError } from '../../common/errors.ts';
import type { SourceKind } from '../../common/records/calendar-source.ts';
import { HttpFailure } from '../net/outgoing/http-json.ts';
import { ReconnectNeeded } from '../outside/reconnect-needed.ts';

const kindLabels: Record<SourceKind, string> = {
  ics: 'The calendar link',
  google: 'Google Calendar',
  microsoft: 'Outlook',
  caldav: 'The calendar server',
};

export const connectHint =
  'Connect Google, Microsoft or iCloud first: calendar.connect with google, microsoft or caldav.';
export const noFreeBusyText =
  "No connected calendar here tells other people's free/busy (Outlook / Microsoft 365 does).";

export function kindLabel(kind: SourceKind): string {
  return kindLabels[kind] ?? 'The calendar';
}

export function signInExpiredText(kind: SourceKind): string {
  const names: Partial<Record<SourceKind, string>> = { google: 'Google', microsoft: 'Microsoft' };
  return signInExpired(names[kind]).message;
}

export function signInExpired(service = 'The calendar'): ReconnectNeeded {
  return new ReconnectNeeded(`${service} sign-in expired. Connect again.`);
}

/** Why reading or writing a connected calendar failed, for the person and for agents. */
export function failureText(error: unknown, kind: SourceKind, done: 'read' | 'written'): string {
  if (error instanceof OstrelError) return error.message;
  if (error instanceof HttpFailure) return `${kindLabel(kind)} answered with HTTP ${error.status}.`;
  return `${kindLabel(kind)} could not be ${done}.`;
}

/** What a log says of such a failure: never its words, which may hold an address. */
export function failureCode(error: unknown): string | number {
  if (error instanceof OstrelError) return error.code;
  return error instanceof HttpFailure ? error.status : 'error';
}
