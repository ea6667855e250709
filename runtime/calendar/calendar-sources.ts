import type { CalendarEntry } from '../../common/records/calendar-entry.ts';
import type { CalendarSignIn, CalendarSourceView } from '../../common/records/calendar-source.ts';
import type { AddressBusy } from './calendar-provider.ts';
import type { MeetingAnswer, MeetingChange, MeetingInput } from './meetings/meeting.ts';

/** What the rest of the runtime needs of the connected calendars. They are not built yet. */
export interface CalendarSources {
  /** Reads the connected calendars a few seconds after the start. */
  start(): void;
  /** The PC woke up, or the person came back to it. */
  resumed(): void;
  stop(): void | Promise<void>;

  list(ownerId: string): CalendarSourceView[];
  /** The owner's calendars, then those of all rooms. */
  listWithRooms(ownerId: string): CalendarSourceView[];
  addIcs(link: { url: string; label?: string; room?: string }, by: string): Promise<CalendarSourceView>;
  addCaldav(account: CaldavAccount, by: string): Promise<CalendarSourceView>;
  update(id: string, changes: { label?: string; visible?: boolean; color?: string }): CalendarSourceView;
  remove(id: string): Promise<void>;
  /** Without an id, all of them. Gives the owner's calendars and the rooms' once every read has ended. */
  sync(id: string | undefined, reason?: string): Promise<CalendarSourceView[]>;

  google(): CalendarSignIn;
  microsoft(): CalendarSignIn;
  connectGoogle(clientId?: string): Promise<{ authUrl: string }>;
  connectMicrosoft(clientId?: string): Promise<{ authUrl: string }>;

  /** A stored entry of a connected calendar. */
  row(entryId: string): CalendarEntry | undefined;
  /** The calendar that takes an owner's meetings, or why none does. */
  writer(ownerId: string, sourceId?: string): { source: CalendarSourceView } | { reason: string };
  /** Why this calendar takes no meetings now. */
  whyNot(sourceId: string): string | undefined;
  putMeeting(ownerId: string, meeting: MeetingInput, sourceId?: string): Promise<CalendarEntry>;
  changeMeeting(ownerId: string, entryId: string, change: MeetingChange): Promise<CalendarEntry>;
  removeMeeting(entryId: string, comment?: string): Promise<void>;
  /** Nothing when the entry left the person's calendar. */
  replyMeeting(entryId: string, answer: MeetingAnswer, comment?: string): Promise<CalendarEntry | undefined>;
  freeBusy(ownerId: string, addresses: readonly string[], from: number, to: number): Promise<AddressBusy[]>;
}

export interface CaldavAccount {
  address: string;
  /** The password itself, for the vault. */
  password: string;
  server?: string;
  user?: string;
  label?: string;
}
