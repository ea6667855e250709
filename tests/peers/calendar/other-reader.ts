import { installed } from '../installed.ts';

/** The parts of ical.js that judge ours. Its own types are there only after the peers' install. */
interface OtherLibrary {
  parse(text: string): unknown;
  Component: new (parsed: unknown) => Component;
  Event: new (component: Component) => Event;
  Timezone: new (component: Component) => unknown;
  TimezoneService: { reset(): void; register(zone: unknown): void };
}

interface Component {
  getAllSubcomponents(name: string): Component[];
  getFirstPropertyValue(name: string): unknown;
  hasProperty(name: string): boolean;
}

interface Event {
  iterator(): { next(): Time | undefined };
  getOccurrenceDetails(time: Time): { item: { component: Component }; startDate: Time; endDate: Time };
}

interface Time {
  isDate: boolean;
  toString(): string;
  toJSDate(): Date;
}

const library: OtherLibrary = (await import(installed('ical.js/dist/ical.js'))).default;

export function readOtherwise(text: string): Component {
  const calendar = new library.Component(library.parse(text));
  library.TimezoneService.reset();
  for (const zone of calendar.getAllSubcomponents('vtimezone')) {
    library.TimezoneService.register(new library.Timezone(zone));
  }
  return calendar;
}

/** Start and end of all that a text holds, up to a time. */
export function otherOccurrences(text: string, until: string): string[] {
  const masters = readOtherwise(text)
    .getAllSubcomponents('vevent')
    .filter((part) => !part.hasProperty('recurrence-id'));
  return masters.flatMap((master) => occurrencesOf(new library.Event(master), until)).sort();
}

function occurrencesOf(event: Event, until: string): string[] {
  const found: string[] = [];
  const times = event.iterator();
  for (let time = times.next(); time && shown(time) < until; time = times.next()) {
    const { item, startDate, endDate } = event.getOccurrenceDetails(time);
    if (item.component.getFirstPropertyValue('status') !== 'CANCELLED') {
      found.push(`${shown(startDate)}/${shown(endDate)}`);
    }
  }
  return found;
}

function shown(time: Time): string {
  return time.isDate ? time.toString() : time.toJSDate().toISOString();
}
