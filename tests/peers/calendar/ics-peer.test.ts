import { expect, test } from 'vitest';
import { localDate } from '../../../common/time/local-time.ts';
import { icsOccurrences } from '../../../runtime/calendar/ics/ics-occurrences.ts';
import { newIcsObject } from '../../../runtime/calendar/ics/write/new-ics-object.ts';
import { otherOccurrences, readOtherwise } from './other-reader.ts';

const zone = 'Europe/Berlin';
const [from, to] = ['2025-01-01', '2026-02-01'];

const zones = [
  [
    'Europe/Berlin',
    '+0100',
    '+0200',
    'BYMONTH=3;BYDAY=-1SU',
    'BYMONTH=10;BYDAY=-1SU',
    '19700329T020000',
    '19701025T030000',
  ],
  [
    'America/New_York',
    '-0500',
    '-0400',
    'BYMONTH=3;BYDAY=2SU',
    'BYMONTH=11;BYDAY=1SU',
    '20070311T020000',
    '20071104T020000',
  ],
].map(([name, winter, summer, spring, autumn, springStart, autumnStart]) =>
  [
    `BEGIN:VTIMEZONE\nTZID:${name}`,
    `BEGIN:DAYLIGHT\nDTSTART:${springStart}\nTZOFFSETFROM:${winter}\nTZOFFSETTO:${summer}\nRRULE:FREQ=YEARLY;${spring}\nEND:DAYLIGHT`,
    `BEGIN:STANDARD\nDTSTART:${autumnStart}\nTZOFFSETFROM:${summer}\nTZOFFSETTO:${winter}\nRRULE:FREQ=YEARLY;${autumn}\nEND:STANDARD`,
    'END:VTIMEZONE',
  ].join('\n'),
);

function calendar(...events: string[]): string {
  const parts = events.map((lines) => `BEGIN:VEVENT\nUID:a\n${lines}\nEND:VEVENT`);
  return ['BEGIN:VCALENDAR', 'VERSION:2.0', ...zones, ...parts, 'END:VCALENDAR'].join('\n').replaceAll('\n', '\r\n');
}

const berlin = 'DTSTART;TZID=Europe/Berlin';
const newYork = 'DTSTART;TZID=America/New_York';
const day = 'DTSTART;VALUE=DATE';

test.each([
  ['every day over the spring change', `${berlin}:20250328T090000\nDURATION:PT1H\nRRULE:FREQ=DAILY;COUNT=5`],
  [
    'noon in New York over the autumn change',
    `${newYork}:20251018T120000
DTEND;TZID=America/New_York:20251018T130000
RRULE:FREQ=WEEKLY;COUNT=4`,
  ],
  [
    'weeks from Monday',
    `${berlin}:20250105T090000\nRRULE:FREQ=WEEKLY;INTERVAL=2;BYDAY=TU,SU;WKST=MO;UNTIL=20250401T000000Z`,
  ],
  [
    'weeks from Sunday',
    `${berlin}:20250105T090000\nRRULE:FREQ=WEEKLY;INTERVAL=2;BYDAY=TU,SU;WKST=SU;UNTIL=20250401T000000Z`,
  ],
  ['weekdays of a month', `${day}:20250114\nRRULE:FREQ=MONTHLY;BYDAY=2TU,-1FR`],
  [
    'the last days of every other month',
    `${day}:20250130\nDURATION:P2D\nRRULE:FREQ=MONTHLY;INTERVAL=2;BYMONTHDAY=-2,-1`,
  ],
  ['the 31st', `${day}:20241031\nRRULE:FREQ=MONTHLY;COUNT=6`],
  ['Friday the 13th', `${day}:20240913\nRRULE:FREQ=MONTHLY;BYDAY=FR;BYMONTHDAY=13`],
  ['the fourth Thursday of November', `${newYork}:20201126T120000\nRRULE:FREQ=YEARLY;BYMONTH=11;BYDAY=4TH`],
  ['an end in a time that a change repeats', `${berlin}:20251025T023000\nDURATION:PT1H\nRRULE:FREQ=DAILY;COUNT=3`],
  [
    'single dates left out and added',
    `${berlin}:20250303T090000\nRRULE:FREQ=DAILY;COUNT=6\nEXDATE;TZID=Europe/Berlin:20250304T090000,20250305T090000\nEXDATE:20250307T080000Z\nRDATE;TZID=Europe/Berlin:20250320T150000`,
  ],
  [
    'changed and cancelled occurrences',
    `${newYork}:20250303T090000\nDURATION:PT30M\nRRULE:FREQ=WEEKLY;COUNT=4`,
    `RECURRENCE-ID;TZID=America/New_York:20250310T090000\n${newYork}:20250311T140000\nDURATION:PT2H`,
    `RECURRENCE-ID;TZID=America/New_York:20250317T090000\n${newYork}:20250317T090000\nSTATUS:CANCELLED`,
  ],
])('%s: the runtime and an independent reader find the same', async (_, ...events) => {
  const text = calendar(...events);
  const { occurrences } = await icsOccurrences(text, { from: Date.parse(from), to: Date.parse(to), zone });
  const ours = occurrences.map(({ startAt, endAt, allDay }) =>
    [startAt, endAt].map((at) => (allDay ? localDate(at, zone) : new Date(at).toISOString())).join('/'),
  );
  expect(ours.length).toBeGreaterThan(0);
  expect(ours.sort()).toEqual(otherOccurrences(text, to).filter((span) => span > from));
});

test('an independent reader finds in a new entry what was written', () => {
  const startAt = Date.parse('2025-03-14T08:30:00Z');
  const notes = `Größe; "x", \\n\n${'🙂ä,'.repeat(60)}`;
  const meeting = { title: 'Plan: a;b', startAt, endAt: startAt + 1, notes, attendees: ['ann@example.org'] };
  const text = newIcsObject(meeting, 'uid-1', { now: startAt, zone, self: 'dana@example.org' });
  const [event] = readOtherwise(text).getAllSubcomponents('vevent');
  const read = ['summary', 'description', 'organizer', 'attendee', 'dtstart'].map((name) =>
    String(event?.getFirstPropertyValue(name)),
  );
  expect(read).toEqual([
    meeting.title,
    notes,
    'mailto:dana@example.org',
    'mailto:ann@example.org',
    '2025-03-14T08:30:00Z',
  ]);
});
