import { setImmediate as nextRound } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { ProviderEntry } from '../calendar-provider.ts';
import { icsOccurrences, type OccurrenceWindow } from './ics-occurrences.ts';

const window: OccurrenceWindow = {
  from: Date.parse('2025-03-01T00:00:00+01:00'),
  to: Date.parse('2025-05-01T00:00:00+02:00'),
  zone: 'Europe/Berlin',
};
const berlin = 'DTSTART;TZID=Europe/Berlin';

/** As Outlook describes a zone. */
function described(name: string, winter: string, summer: string, spring = '', autumn = ''): string {
  const part = (kind: string, from: string, to: string, rule: string) =>
    `BEGIN:${kind}\nDTSTART:16010101T020000\nTZOFFSETFROM:${from}\nTZOFFSETTO:${to}\n${rule && `RRULE:FREQ=YEARLY;BYDAY=${rule}\n`}END:${kind}\n`;
  const parts = part('STANDARD', summer, winter, autumn) + (spring && part('DAYLIGHT', winter, summer, spring));
  return `BEGIN:VTIMEZONE\nTZID:${name}\n${parts}END:VTIMEZONE\n`;
}

/** Events are separated by a line "--". */
function calendar(body: string, head = ''): string {
  const events = body.split('\n--\n').map((lines) => `BEGIN:VEVENT\n${lines}\nEND:VEVENT`);
  return ['BEGIN:VCALENDAR', head, ...events, 'END:VCALENDAR'].join('\n').replaceAll('\n', '\r\n');
}

function shown({ startAt, endAt, allDay }: ProviderEntry): string {
  const [start, end] = [startAt, endAt].map((at) =>
    new Date(at).toLocaleString('sv', { timeZone: 'Europe/Berlin' }).slice(5, 16),
  );
  return allDay ? `${start?.slice(0, 5)} to ${end?.slice(0, 5)}` : `${start}–${end?.slice(6)}`;
}

async function read(text: string, more: Partial<OccurrenceWindow> = {}): Promise<string[]> {
  const { occurrences } = await icsOccurrences(text, { ...window, ...more });
  return occurrences.map(shown);
}

test.each([
  [
    'keeps the time on the clock when it changes',
    `${berlin}:20250328T090000\nDURATION:P1DT1H\nRRULE:FREQ=DAILY;COUNT=3`,
    ['03-28 09:00–10:00', '03-29 09:00–10:00', '03-30 09:00–10:00'],
  ],
  [
    'counts the start, whether or not it fits the rule',
    `${berlin}:20250307T090000\nRRULE:FREQ=WEEKLY;BYDAY=MO,WE;COUNT=4`,
    ['03-07 09:00–09:00', '03-10 09:00–09:00', '03-12 09:00–09:00', '03-17 09:00–09:00'],
  ],
  [
    'starts the week where the rule says',
    `${berlin}:20250302T090000\nRRULE:FREQ=WEEKLY;INTERVAL=2;BYDAY=SU,TU;WKST=SU;UNTIL=20250318`,
    ['03-02 09:00–09:00', '03-04 09:00–09:00', '03-16 09:00–09:00', '03-18 09:00–09:00'],
  ],
  [
    'finds the last Friday and the last day of the month',
    'DTSTART;VALUE=DATE:20241227\nRRULE:FREQ=MONTHLY;BYDAY=-1FR\n--\nUID:b\nDTSTART;VALUE=DATE:20250131\nRRULE:FREQ=MONTHLY;BYMONTHDAY=-1',
    ['03-28 to 03-29', '03-31 to 04-01', '04-25 to 04-26', '04-30 to 05-01'],
  ],
  ['skips the months that lack the 31st', 'DTSTART;VALUE=DATE:20241231\nRRULE:FREQ=MONTHLY', ['03-31 to 04-01']],
  [
    'ends an all-day series on its last date, also west of Greenwich',
    'DTSTART;VALUE=DATE:20250310\nRRULE:FREQ=DAILY;UNTIL=20250311T000000Z',
    ['03-10 to 03-11', '03-11 to 03-12'],
    { zone: 'America/New_York' },
  ],
  [
    'finds the last working day and the second weekday of a month, as phones write them',
    `${berlin}:20250131T090000\nRRULE:FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1;BYHOUR=9;BYMINUTE=0\n--\nUID:b\n${berlin}:20250311T100000\nRRULE:FREQ=MONTHLY;COUNT=2;BYDAY=TU;BYSETPOS=2`,
    ['03-11 10:00–10:00', '03-31 09:00–09:00', '04-08 10:00–10:00', '04-30 09:00–09:00'],
  ],
  [
    'guesses nothing for a rule that it does not know',
    `${berlin}:20250303T090000\nRRULE:FREQ=DAILY;BYHOUR=9,15`,
    ['03-03 09:00–09:00'],
  ],
  [
    'leaves out and adds single dates',
    `${berlin}:20250303T090000\nRRULE:FREQ=DAILY;COUNT=4\nEXDATE:20250304T080000Z\nEXDATE;VALUE=DATE:20250305\nRDATE;TZID=Europe/Berlin:20250401T120000,nonsense`,
    ['03-03 09:00–09:00', '03-06 09:00–09:00', '04-01 12:00–12:00'],
  ],
  [
    'leaves out a whole day that is named by its midnight',
    'DTSTART;VALUE=DATE:20250303\nRRULE:FREQ=DAILY;COUNT=3\nEXDATE;TZID=Romance Standard Time:20250304T000000',
    ['03-03 to 03-04', '03-05 to 03-06'],
  ],
  [
    'puts a changed occurrence in the place of the planned one, and drops a cancelled one',
    `UID:a\n${berlin}:20250303T090000\nDURATION:PT1H\nRRULE:FREQ=DAILY;COUNT=3\n--\nUID:a\nRECURRENCE-ID:20250304T080000Z\n${berlin}:20250306T110000\n--\nUID:a\nRECURRENCE-ID:20250305T080000Z\nDTSTART:20250305T080000Z\nSTATUS:CANCELLED`,
    ['03-03 09:00–10:00', '03-06 11:00–11:00'],
  ],
  [
    'drops a cancelled series with all that was changed in it',
    'UID:a\nDTSTART:20250303T080000Z\nSTATUS:CANCELLED\n--\nUID:a\nRECURRENCE-ID:20250304T080000Z\nDTSTART:20250304T080000Z',
    [],
  ],
  [
    'reads zones by any program’s name for them',
    'UID:a\nDTSTART;TZID=/vendor/2025_1/Asia/Tokyo:20250303T090000\n--\nUID:b\nDTSTART;TZID="W. Europe Standard Time":20250303T090000\n--\nUID:c\nDTSTART;TZID="(UTC+00:00) Dublin, Lisbon, London":20250303T090000\n--\nUID:d\nDTSTART;TZID=Custom:20250303T090000',
    ['03-03 01:00–01:00', '03-03 09:00–09:00', '03-03 10:00–10:00', '03-03 15:00–15:00'],
    {},
    'X-WR-TIMEZONE:America/New_York',
  ],
  [
    'reads a zone whose name says nothing as the calendar describes it',
    'UID:a\nDTSTART;TZID=Our time:20250303T090000\n--\nUID:b\nDTSTART;TZID=Our time:20250310T090000\n--\nUID:c\nDTSTART;TZID=Other:20250303T090000',
    ['03-03 04:30–04:30', '03-03 15:00–15:00', '03-10 14:00–14:00'],
    {},
    described('Our time', '-0500', '-0400', '2SU;BYMONTH=3', '1SU;BYMONTH=11') + described('Other', '+0530', '+0530'),
  ],
  [
    'shows what began before the window, but no moment at its end',
    'UID:a\nDTSTART;VALUE=DATE:20250227\nDTEND;VALUE=DATE:20250302\n--\nUID:b\nDTSTART:20250430T220000Z\n--\nUID:c\nDTSTART:20250303T080000Z\nDTEND:20250303T070000Z',
    ['02-27 to 03-02', '03-03 09:00–09:00'],
  ],
  [
    'skips what is no time and goes on',
    'DTSTART:20250230T090000Z\n--\nDTSTART:20250303T240000Z\n--\nno line\nDTSTART;X="a:b;c":20250303T0800Z\nDURATION:P99999999999D\nRRULE:FREQ=DAILY;COUNT=0',
    ['03-03 09:00–09:00'],
  ],
])('a calendar text %s', async (_, body, expected, more: Partial<OccurrenceWindow> = {}, head = '') => {
  expect(await read(calendar(body, head), more)).toEqual(expected);
});

test.each([
  ['E. South America Standard Time', '-03:00'],
  ['Singapore Standard Time', '+08:00'],
  ['Korea Standard Time', '+09:00'],
  ['Central Standard Time (Mexico)', '-06:00'],
  ['New Zealand Standard Time', '+13:00'],
])('the Windows name %s stands for %s', async (name, offset) => {
  const { occurrences } = await icsOccurrences(calendar(`DTSTART;TZID=${name}:20250303T090000`), window);
  expect(occurrences).toMatchObject([{ startAt: Date.parse(`2025-03-03T09:00${offset}`) }]);
});

test('an entry carries what is shown of the meeting, and what the person declined is left out', async () => {
  const event = `UID:a\nSUMMARY:Plan\\, first
LOCATION:Room 1
DESCRIPTION:Dial in:\\nhttps://zoom.us/j/1?pwd=x).
ORGANIZER;CN="Boss, The":MAILTO:boss@example.org
ATTENDEE;PARTSTAT=TENTATIVE;CN=D
 ana:mailto:Dana@Example.org
ATTENDEE:urn:x
DTSTART:20250303T080000Z`;
  const text = calendar(event, 'X-WR-CALNAME:Work');
  const [entry] = (await icsOccurrences(text, { ...window, self: ' DANA@example.org' })).occurrences;
  expect(entry).toMatchObject({
    externalId: 'a',
    title: 'Plan, first',
    notes: 'Room 1\n\nDial in:\nhttps://zoom.us/j/1?pwd=x).',
    tz: 'UTC',
    meeting: {
      location: 'Room 1',
      joinUrl: 'https://zoom.us/j/1?pwd=x',
      organizer: 'boss@example.org',
      attendees: ['dana@example.org'],
      response: 'tentative',
    },
  });
  const declined = text.replace('TENTATIVE', 'DECLINED');
  expect(await read(declined, { self: 'dana@example.org' })).toEqual([]);
  expect(await read(declined)).toHaveLength(1);
});

const event = (lines: string, index: number) => `UID:${index}\nDTSTART:20000101T000000Z\n${lines}`;
const many = (count: number, lines: string) =>
  calendar(Array.from({ length: count }, (_, index) => event(lines, index)).join('\n--\n'));

test.each([
  ['of endless lines', `BEGIN:VCALENDAR${'\r\n '.repeat(300_000)}`, 0],
  ['that only opens parts', 'BEGIN:VEVENT\n'.repeat(150_000), 0],
  ['with more entries than are kept', many(90, 'RRULE:FREQ=DAILY'), 5000],
  ['with entries of a thousand years', many(1, 'DTEND:99991231T000000Z\nRRULE:FREQ=DAILY'), 5000],
  ['that repeats without end', many(60, 'RRULE:FREQ=DAILY;COUNT=999999999'), /repeats more often/],
])('a hostile calendar %s is read in turns, and holds up nothing', async (_, text, expected) => {
  let turns = 0;
  let reading = true;
  const others = (async () => {
    for (; reading; turns++) await nextRound();
  })();
  const answer = await icsOccurrences(text, window).catch(String);
  reading = false;
  await others;
  if (typeof answer === 'string') expect(answer).toMatch(expected as RegExp);
  else expect(answer.occurrences).toHaveLength(expected as number);
  expect(turns).toBeGreaterThan(1);
});
