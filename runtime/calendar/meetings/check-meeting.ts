import { dropUndefined } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { entryLimits } from '../../../common/records/calendar-entry.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { longestDaysMs } from '../../../common/time/durations.ts';
import { emailAddressOf } from '../who/email-address.ts';
import type { MeetingChange, MeetingInput, MeetingTime } from './meeting.ts';

const maxDays = 31;

/** What a connected calendar is given: trimmed, cut and without empty fields. */
export function checkMeeting({ title, notes, location, attendees = [], online, ...time }: MeetingInput): MeetingInput {
  const people = readInvited(attendees);
  return dropUndefined<MeetingInput>({
    title: checkTitle(title),
    ...checkTime(time),
    notes: cleaned(notes, entryLimits.notes) || undefined,
    location: cleaned(location, entryLimits.location) || undefined,
    attendees: people.length > 0 ? people : undefined,
    online,
  });
}

/** An empty text is kept here: it clears. */
export function checkMeetingChange(change: MeetingChange): MeetingChange {
  const { title, time, notes, location, online, invite, uninvite } = change;
  return dropUndefined<MeetingChange>({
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
  return dropUndefined({ startAt, endAt, allDay: allDay || undefined });
}

function cleaned(text: string | undefined, max: number): string | undefined {
  return text === undefined ? undefined : firstChars(text.trim(), max);
}
