import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { entryLimits } from '../../../common/records/calendar-entry.ts';
import { timeDescription } from '../../tasks/tools/task-arguments.ts';
import { filledText } from '../../tools/tool-fields.ts';

export const defaultMinutes = 30;

const people = is.list(is.text(entryLimits.address), entryLimits.attendees).maybe();

export const meetingFields = {
  action: is.oneOf(['create', 'change', 'cancel', 'answer']),
  id: filledText(100).maybe().about("The entry's id from calendar.list (change, cancel, answer)."),
  version: filledText(20)
    .maybe()
    .about(
      "The entry's version as I last saw it (change, cancel, answer). Changed elsewhere since, it stays as it is.",
    ),
  title: filledText(entryLimits.title).maybe(),
  start: is.text().maybe().about(`A bare date with allDay: the whole day. ${timeDescription}`),
  end: is.text().maybe().about('Default start plus minutes. With allDay: the last day (a bare date).'),
  minutes: is
    .integer(5, 1440)
    .maybe()
    .about(`The length when there is no end (create: ${defaultMinutes}; change: kept when only start moves).`),
  allDay: is.boolean.maybe(),
  overlaps: is.boolean.maybe().about('Create: true = also where the person is busy; else a taken time is refused.'),
  where: is.text(entryLimits.location).maybe().about('A place or address.'),
  notes: is.text(entryLimits.notes).maybe(),
  with: people.about('E-mail addresses of the people to invite (on change: in addition to those already invited).'),
  without: people.about('Change: e-mail addresses to take off the list.'),
  online: is
    .text(entryLimits.joinUrl)
    .maybe()
    .about(
      'The join link: "any" = the calendar makes its own (Meet on Google, Teams on Microsoft; iCloud and other CalDAV calendars cannot), "meet" or "teams" = that kind, or an https join URL made elsewhere (Zoom, Webex, Jitsi … from the person\'s connected app or personal meeting link), which goes into the place. A calendar that cannot make the link asked for is refused before anything is sent.',
    ),
  answer: is.oneOf(['accepted', 'tentative', 'declined']).maybe().about('For action answer.'),
  series: is.boolean
    .maybe()
    .about('For action answer: true answers for all dates of a series; else I answer for the date of the entry alone.'),
  comment: is.text(500).maybe().about('A line that goes with the answer, or the reason of a cancellation.'),
  calendar: is
    .text(100)
    .maybe()
    .about("Create: a sourceId from calendar.connect list; default the person's first calendar that can write."),
};

export type MeetingArgs = ReadOf<typeof meetingFields>;
