import { eachField, intToBool, numberOrUndefined, type Row, textOrUndefined } from '../columns.ts';
import type { CalendarKind, MeetingKind } from '../connectors/calendar-kinds.ts';

/** The days around today that are read of a connected calendar. */
export const daysRead = { back: 7, ahead: 61 };

type SourceStatus = 'ok' | 'error' | 'reconnect';

/**
 * A connected calendar, or a CalDAV account with all of its calendars: an entry doesn't say from which of them it is. It never
 * leaves the runtime: pages and agents get a `CalendarSourceView`.
 */
export interface CalendarSource {
  id: string;
  /** The owner ("human"), a colleague or a room ("room:…"). */
  ownerId: string;
  kind: CalendarKind;
  label: string;
  /** As agents give it by `calendar.updateSource`: the name of a CSS colour, or #hex. */
  color?: string;
  /** A hidden calendar's entries are kept, but listed nowhere. */
  visible: boolean;
  writable: boolean;
  /** The vault entry that holds its link, app password or sign-in. */
  secretId?: string;
  /** At Google, the calendar that the person's own entries are copied to. */
  writeCalendarId?: string;
  /** Where the next read at Google goes on. */
  syncToken?: string;
  /** The PC that signed in. */
  pcDeviceId?: string;
  status: SourceStatus;
  error?: string;
  lastSyncAt?: number;
  createdAt: number;
}

/** A connected calendar without address, link and token. */
export interface CalendarSourceView {
  id: string;
  ownerId: string;
  kind: CalendarKind;
  /** Of namesakes, with what tells them apart. */
  label: string;
  visible: boolean;
  /** It can take meetings now, or it receives the copies of the person's own entries. */
  writable: boolean;
  status: SourceStatus | 'syncing';
  color?: string;
  /** Absent while the status is "ok" or "syncing". */
  error?: string;
  lastSyncAt?: number;
  pcDeviceId?: string;
  meetingKinds?: MeetingKind[];
  /** Its server sends no invitations, changes or answers. */
  tellsNobody?: true;
  /** How many of its entries repeat in a way that is not understood: only their first dates are known here. */
  unclear?: number;
  /** Where an account has several calendars: those that may take new appointments. */
  calendars?: { id: string; name: string; takesNew: boolean }[];
}

/** Where signing in at Google or Microsoft stands. */
export interface CalendarSignIn {
  /** There is an app to sign in with. */
  configured: boolean;
  connected: boolean;
  sourceId?: string;
  /** The consent page is open. */
  waiting?: true;
  error?: string;
}

export function sourceFromRow(row: Row): CalendarSource {
  return eachField<CalendarSource>({
    id: String(row.id),
    ownerId: String(row.owner_id),
    kind: row.kind as CalendarKind,
    label: String(row.label),
    color: textOrUndefined(row.color),
    visible: intToBool(row.visible),
    writable: intToBool(row.writable),
    secretId: textOrUndefined(row.secret_id),
    writeCalendarId: textOrUndefined(row.write_calendar_id),
    syncToken: textOrUndefined(row.sync_token),
    pcDeviceId: textOrUndefined(row.pc_device_id),
    status: row.status === 'error' || row.status === 'reconnect' ? row.status : 'ok',
    error: textOrUndefined(row.error),
    lastSyncAt: numberOrUndefined(row.last_sync_at),
    createdAt: Number(row.created_at),
  });
}
