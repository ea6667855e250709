import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import type { MeetingKind } from '../../../common/records/calendar-source.ts';

export interface MeetingTime extends TimeSpan {
  /** Start and end are local midnights. */
  allDay?: true;
}

/** A link that the calendar makes, of a kind or of any it can; or one made elsewhere, which goes into the place. */
export type OnlineMeeting = MeetingKind | 'any' | `https://${string}`;

/** A meeting to write, already checked and cut. Addresses are lower case and distinct. */
export interface MeetingInput extends MeetingTime {
  title: string;
  notes?: string;
  location?: string;
  attendees?: string[];
  online?: OnlineMeeting;
}

/**
 * What to change in a meeting. All that is absent stays as the calendar's own server has it, and not as the stored
 * entry does, which is cut. An empty text clears.
 */
export interface MeetingChange {
  title?: string;
  time?: MeetingTime;
  notes?: string;
  /** The join link that stood in the old place goes on into the new one, unless `online` brings another. */
  location?: string;
  /** A link takes the place of the join link in the server's place, or is added to that place. */
  online?: OnlineMeeting;
  /** Those on the server's list already keep their answers. */
  invite?: string[];
  /** The rest of the server's list stays. */
  uninvite?: string[];
}

export type MeetingAnswer = 'accepted' | 'tentative' | 'declined';

export interface MeetingReply {
  answer: MeetingAnswer;
  comment?: string;
  /** For all dates of a series; else for the entry's own alone. */
  wholeSeries?: boolean;
}
