import { expect, test } from 'vitest';
import { hourMs } from '../../../../common/time/durations.ts';
import type { ProviderEntry } from '../../calendar-provider.ts';
import type { MeetingChange } from '../../meetings/meeting.ts';
import { unfoldIcsLines } from '../content-line.ts';
import { icsOccurrences } from '../ics-occurrences.ts';
import { answerIcsDate, answerIcsInvitation } from './answer-ics-invitation.ts';
import { changeIcsObject } from './change-ics-object.ts';
import { newIcsObject } from './new-ics-object.ts';
import { isSeriesObject } from './object-lines.ts';

const startAt = Date.parse('2025-03-14T08:30:00Z');
const context = { now: startAt, zone: 'Europe/Berlin', self: 'dana@example.org' };

/** As other programs write one: with a time zone, an alarm, and things that nobody here understands. */
const stored = [
  'BEGIN:VCALENDAR',
  'PRODID:-//Other//EN',
  'BEGIN:VTIMEZONE',
  'TZID:Europe/Berlin',
  'BEGIN:STANDARD',
  'DTSTART:19701025T030000',
  'RRULE:FREQ=YEARLY;BYMONTH=10;BYDAY=-1SU',
  'END:STANDARD',
  'END:VTIMEZONE',
  'BEGIN:VEVENT',
  'UID:a',
  'DTSTART;TZID=Europe/Berlin:20250314T090000',
  'DURATION:PT1H',
  'SUMMARY;LANGUAGE=en:Old',
  `DESCRIPTION:Long ${'text '.repeat(600)}`,
  'LOCATION:Room 1 · https://zoom.us/j/1',
  'SEQUENCE:4',
  'DTSTAMP:20240101T000000Z',
  'ORGANIZER;CN=Dana:mailto:Dana@example.org',
  'ATTENDEE;CN="Lee, Ann";X-NOTE="a","b:c";RSVP=TRUE;PARTSTAT=NEEDS-ACTION:mailto:Ann@example.org',
  'ATTENDEE;PARTSTAT=ACCEPTED:mailto:ben@example.org',
  'ATTENDEE;CUTYPE=ROOM:urn:uuid:1',
  'X-OWN;A=b:kept',
  'BEGIN:VALARM',
  'TRIGGER:-PT10M',
  'DESCRIPTION:Alarm',
  'END:VALARM',
  'END:VEVENT',
  'END:VCALENDAR',
];
const text = stored.join('\r\n');

/** What a change took out of the stored lines, and what it put in. */
function difference(changed: string | undefined): string[] {
  const lines = unfoldIcsLines(changed ?? '');
  const out = stored.filter((line) => !lines.includes(line)).map((line) => `- ${line.slice(0, 60)}`);
  return [...out, ...lines.filter((line) => !stored.includes(line)).map((line) => `+ ${line}`)];
}

const revised = ['- SEQUENCE:4', '- DTSTAMP:20240101T000000Z', '+ SEQUENCE:5', '+ DTSTAMP:20250314T083000Z'];

test.each<[string, MeetingChange, string[]]>([
  [
    'time',
    { time: { startAt, endAt: startAt + hourMs } },
    [
      '- DTSTART;TZID=Europe/Berlin:20250314T090000',
      '- DURATION:PT1H',
      '+ DTSTART;TZID=Europe/Berlin:20250314T093000',
      '+ DTEND;TZID=Europe/Berlin:20250314T103000',
    ],
  ],
  [
    'place, whose join link goes along',
    { location: 'Room; 2' },
    ['- LOCATION:Room 1 · https://zoom.us/j/1', '+ LOCATION:Room\\; 2 · https://zoom.us/j/1'],
  ],
  [
    'join link',
    { online: 'https://zoom.us/j/2' },
    ['- LOCATION:Room 1 · https://zoom.us/j/1', '+ LOCATION:Room 1 · https://zoom.us/j/2'],
  ],
  [
    'title and notes',
    { title: 'New, a\\b', notes: '' },
    ['- SUMMARY;LANGUAGE=en:Old', `- ${stored[14]?.slice(0, 60)}`, '+ SUMMARY:New\\, a\\\\b'],
  ],
  [
    'guests',
    { invite: ['ben@example.org', 'cy@example.org'], uninvite: ['ann@example.org', 'dana@example.org'] },
    [
      `- ${stored[19]?.slice(0, 60)}`,
      '+ ATTENDEE;ROLE=REQ-PARTICIPANT;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:cy@example.org',
    ],
  ],
])('changing the %s leaves every other line of the server', (_, change, expected) => {
  expect(difference(changeIcsObject(text, change, context)).sort()).toEqual([...revised, ...expected].sort());
});

const ann = { ...context, self: 'ann@example.org' };
const answered = 'ATTENDEE;CN="Lee, Ann";X-NOTE="a","b:c";PARTSTAT=TENTATIVE:mailto:Ann@example.org';

test('an answer changes the guest’s own line only', () => {
  expect(difference(answerIcsInvitation(text, 'tentative', ann))).toEqual([
    `- ${stored[19]?.slice(0, 60)}`,
    `+ ${answered}`,
  ]);
  expect(answerIcsInvitation(text, 'declined', { ...ann, self: 'zoe@example.org' })).toBeUndefined();
});

test.each([
  ['Europe/Berlin', '20250314T090000', ';TZID=Europe/Berlin:20250321T090000', ';TZID=Europe/Berlin:20250321T100000'],
  ['by its own name', '20250314T090000', ';TZID=Our time:20250321T090000', ';TZID=Our time:20250321T100000'],
  ['UTC', '20250314T080000Z', ':20250321T080000Z', ':20250321T090000Z'],
  ['whole days', '20250314', ';VALUE=DATE:20250321', ';VALUE=DATE:20250322'],
])(
  'an answer for one date of a series in %s leaves the others as they are, and can be changed',
  async (_, at, start, end) => {
    const params = /^;[^:]*/.exec(start)?.[0] ?? '';
    const series = text
      .replace('DTSTART;TZID=Europe/Berlin:20250314T090000', `DTSTART${params}:${at}\r\nRRULE:FREQ=WEEKLY`)
      .replace('DURATION:PT1H', at.length === 8 ? 'DURATION:P1D' : 'DURATION:PT1H')
      .replace('TZID:Europe/Berlin', params.includes('Our time') ? 'TZID:Our time' : 'TZID:Europe/Berlin')
      .replace('BEGIN:STANDARD', 'BEGIN:STANDARD\r\nTZOFFSETFROM:+0200\r\nTZOFFSETTO:+0100');
    const days = { from: startAt, to: startAt + 15 * 24 * hourMs, zone: context.zone, self: ann.self };
    const dates = async (object: string) => (await icsOccurrences(object, days)).occurrences;
    const date = (await dates(series)).find(({ externalId }) => externalId.startsWith('a#20250321'))!;
    const once = (await answerIcsDate(series, date, 'tentative', ann))!;
    const lines = unfoldIcsLines(once);
    for (const line of [`RECURRENCE-ID${start}`, `DTSTART${start}`, `DTEND${end}`, answered])
      expect(lines).toContain(line);
    expect(lines.filter((line) => line === 'TRIGGER:-PT10M')).toHaveLength(2);
    expect(lines.filter((line) => /^RRULE:FREQ=WEEKLY/.test(line))).toHaveLength(1);
    const answers = (entries: ProviderEntry[]) => entries.map(({ meeting }) => meeting?.response);
    expect(answers(await dates(once)).filter((one) => one === 'tentative')).toHaveLength(1);
    const twice = (await answerIcsDate(once, date, 'declined', ann))!;
    expect(await dates(twice)).toHaveLength((await dates(series)).length - 1);
  },
);

test('a series is told by its event’s rules, not by those of its time zone', () => {
  expect(isSeriesObject(text)).toBe(false);
  expect(isSeriesObject(text.replace('UID:a', 'UID:a\r\nrdate:20250314'))).toBe(true);
});

test('a new entry reads back as it was given, in lines of at most 75 bytes', async () => {
  const notes = `Täglich; \u{1f600}${'ä'.repeat(100)}\n\\n, "x"\u0007`;
  const midnight = Date.parse('2025-03-30T00:00:00+01:00');
  const meeting = {
    title: 'A: b',
    startAt: midnight,
    endAt: midnight + 1,
    notes,
    location: 'Café',
    allDay: true,
  } as const;
  const attendees = ['dana@example.org', 'ann@example.org'];
  const written = newIcsObject({ ...meeting, attendees }, 'uid-1', context);
  expect(written.split('\r\n').every((line) => Buffer.byteLength(line) <= 75)).toBe(true);
  const window = { from: midnight, to: midnight + 1, zone: context.zone, self: context.self };
  const { occurrences } = await icsOccurrences(written, window);
  expect(occurrences).toMatchObject([
    {
      externalId: 'uid-1',
      title: 'A: b',
      notes: `Café\n\n${notes.slice(0, -1)}`,
      startAt: midnight,
      endAt: Date.parse('2025-03-31T00:00:00+02:00'),
      meeting: { organizer: 'dana@example.org', attendees: ['ann@example.org'], response: 'organizer' },
    },
  ]);
  expect(newIcsObject({ ...meeting, attendees }, 'uid-1', { ...context, self: undefined })).not.toMatch(/ATTEN|ORGAN/);
});
