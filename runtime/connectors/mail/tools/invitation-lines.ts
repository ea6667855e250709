import { brief } from '../../../../common/text/cut-text.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { inTurns } from '../../../../machine/in-turns.ts';
import { whenText, wholeDaysText } from '../../../calendar/free/when-text.ts';
import { calendarOf, type IcsEvent } from '../../../calendar/ics/ics-event.ts';
import { eventLength } from '../../../calendar/ics/ics-occurrences.ts';
import { laterDate } from '../../../calendar/ics/ics-time.ts';

const maxEvents = 5;
const maxText = 200;

/** When the appointments are that a letter brings as a file. Its words need not say so. */
export async function invitationLines(file: Buffer | undefined, zone: string): Promise<string[]> {
  if (!file) return [];
  const { events } = await inTurns(calendarOf(file.toString(), zone));
  return events.slice(0, maxEvents).map((event) => {
    const { title = 'Appointment', location, rrule, cancelled } = event;
    const more = [location, rrule && 'repeated', cancelled && 'cancelled'].filter((text) => typeof text === 'string');
    return `Appointment in it: ${[brief(title, maxText), timeOf(event, zone), ...more.map((text) => brief(text, maxText))].join(' · ')}`;
  });
}

function timeOf(event: IcsEvent, zone: string): string {
  const { days, ms } = eventLength(event);
  const { allDay, date, at } = event.start;
  return allDay
    ? wholeDaysText(date, laterDate(date, days - 1))
    : `${whenText(at, at + days * dayMs + ms, zone)} (${zone})`;
}
