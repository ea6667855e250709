import { parseContentLine, unfoldIcsLines } from '../content-line.ts';
import { mailAddress } from '../ics-event.ts';

/** A line of a stored calendar object. What is not understood passes through a change as it is. */
export interface ObjectLine {
  text: string;
  /** Upper case. */
  name: string;
  /** The number of the event that it belongs to; none for a line of an alarm, a time zone or the object itself. */
  event?: number;
}

export function readObjectLines(text: string): ObjectLine[] {
  let event = 0;
  /** Of the open parts, how many are inside the event; below 0 there is none. */
  let depth = -1;
  return unfoldIcsLines(text).map((line) => {
    const name = /^[^;:]*/.exec(line)?.[0].toUpperCase() ?? '';
    if (depth < 0) {
      if (/^BEGIN:\s*VEVENT\s*$/i.test(line)) depth = 0;
    } else if (name === 'BEGIN') {
      depth++;
    } else if (name === 'END') {
      if (--depth < 0) event++;
    } else if (depth === 0) {
      return { text: line, name, event };
    }
    return { text: line, name };
  });
}

/** A time zone has rules too; only those of events make a series. */
export function isSeriesObject(text: string): boolean {
  return readObjectLines(text).some(
    ({ name, event }) => event !== undefined && ['RRULE', 'RDATE', 'RECURRENCE-ID'].includes(name),
  );
}

/** Whom an ORGANIZER or ATTENDEE line names. */
export function lineAddress({ text }: ObjectLine): string | undefined {
  const line = parseContentLine(text);
  return line && mailAddress(line);
}
