import type { BlockEvent } from '../blocks/block-event.ts';

export interface GoogleAttendee {
  email?: string;
  self?: boolean;
  responseStatus?: string;
  comment?: string;
}

/** An event of Google Calendar, as far as it is read here. Whatever else it holds stays with Google. */
export interface GoogleEvent extends BlockEvent {
  etag?: string;
  /** HTML. */
  description?: string;
  location?: string;
  hangoutLink?: string;
  conferenceData?: { entryPoints?: { entryPointType?: string; uri?: string }[] };
  organizer?: { email?: string; self?: boolean };
  creator?: { self?: boolean };
  attendees?: GoogleAttendee[];
  /** Of an occurrence: its series. */
  recurringEventId?: string;
  /** The list of attendees is longer than what was sent. */
  attendeesOmitted?: boolean;
}
