import { dropUndefined, eachField } from '../../../common/columns.ts';
import type { MeetingKind } from '../../../common/connectors/calendar-kinds.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { entryLimits, type TimeSpan } from '../../../common/records/calendar-entry.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { longestDaysMs } from '../../../common/time/durations.ts';
import { emailAddressOf } from '../who/calendar-who.ts';

const maxDays = 31;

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

export const meetingAnswers = ['accepted', 'tentative', 'declined'] as const;
export type MeetingAnswer = (typeof meetingAnswers)[number];

export interface MeetingReply {
  answer: MeetingAnswer;
  comment?: string;
  /** For all dates of a series; else for the entry's own alone. */
  wholeSeries?: boolean;
}

/** What a connected calendar is given: trimmed, cut and without empty fields. */
export function checkMeeting(meeting: MeetingInput): MeetingInput {
  const { title, notes, location, attendees = [], online, startAt, endAt, allDay, ...others } = meeting;
  others satisfies NothingElse;
  const people = readInvited(attendees);
  return dropUndefined<MeetingInput>({
    title: checkTitle(title),
    ...checkTime({ startAt, endAt, allDay }),
    notes: cleaned(notes, entryLimits.notes) || undefined,
    location: cleaned(location, entryLimits.location) || undefined,
    attendees: people.length > 0 ? people : undefined,
    online,
  });
}

/** An empty text is kept here: it clears. */
export function checkMeetingChange(change: MeetingChange): MeetingChange {
  const { title, time, notes, location, online, invite, uninvite, ...others } = change;
  others satisfies NothingElse;
  return eachField<MeetingChange>({
    title: title === undefined ? undefined : checkTitle(title),
    time: time && checkTime(time),
    notes: cleaned(notes, entryLimits.notes),
    location: cleaned(location, entryLimits.location),
    online,
    invite: invite?.length ? readInvited(invite) : undefined,
    uninvite: uninvite?.length ? readInvited(uninvite) : undefined,
  });
}

export function readInvited(people: readonly string[]): string[] {
  const addresses = people
    .filter((person) => person.trim())
    .map((person) => emailAddressOf(person) ?? throwBadRequest(`"${cutText(person, 80)}" is no e-mail address.`));
  const distinct = [...new Set(addresses)];
  if (distinct.length > entryLimits.attendees) throwBadRequest(`At most ${entryLimits.attendees} people per entry.`);
  return distinct;
}

function checkTitle(title: string): string {
  return cleaned(title, entryLimits.title) || throwBadRequest('Give the entry a title.');
}

function checkTime({ startAt, endAt, allDay }: MeetingTime): MeetingTime {
  // Written so that a time which is no number fails too.
  if (!(endAt > startAt)) throwBadRequest('The end must be after the start.');
  if (endAt - startAt > longestDaysMs(maxDays)) throwBadRequest(`An entry is at most ${maxDays} days long.`);
  return eachField({ startAt, endAt, allDay: allDay || undefined });
}

function cleaned(text: string | undefined, max: number): string | undefined {
  return text === undefined ? undefined : firstChars(text.trim(), max);
}
