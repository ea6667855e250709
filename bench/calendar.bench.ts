// A published calendar of 100 series with 5,000 occurrences, beside an independent library that reads the same file.
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dayMs, minuteMs, weekMs } from '../common/time/durations.ts';
import type { Services } from '../runtime/services.ts';
import { installed } from '../tests/peers/installed.ts';
import { ManualClock } from '../tests/support/manual-clock.ts';
import { medianTime, report, timeOf } from './measure.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const [series, occurrences] = [100, 50];
const clock = new ManualClock();
const from = clock.now();

const berlin = `BEGIN:VTIMEZONE
TZID:Europe/Berlin
BEGIN:DAYLIGHT
DTSTART:19700329T020000
TZOFFSETFROM:+0100
TZOFFSETTO:+0200
RRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=-1SU
END:DAYLIGHT
BEGIN:STANDARD
DTSTART:19701025T030000
TZOFFSETFROM:+0200
TZOFFSETTO:+0100
RRULE:FREQ=YEARLY;BYMONTH=10;BYDAY=-1SU
END:STANDARD
END:VTIMEZONE`;

function feed(): string {
  const events = Array.from(
    { length: series },
    (_, n) => `BEGIN:VEVENT
UID:series-${n}
DTSTART;TZID=Europe/Berlin:20260303T${10 + (n % 8)}0000
DURATION:PT45M
RRULE:FREQ=DAILY;COUNT=${occurrences}
SUMMARY:Course ${n}
LOCATION:Room ${n % 9}
DESCRIPTION:${'Bring your own laptop\\, please. '.repeat(8)}
END:VEVENT`,
  );
  return ['BEGIN:VCALENDAR', 'VERSION:2.0', berlin, ...events, 'END:VCALENDAR'].join('\n').replaceAll('\n', '\r\n');
}

export async function run(): Promise<void> {
  if (!existsSync(installed('ical.js'))) return console.log('  skipped: `npm run test:peers` installs the library');
  await withFolder((data) => withServices(data, measure, clock));
}

async function measure({ db, calendar, calendarSources }: Services): Promise<void> {
  const { otherOccurrences } = await import('../tests/peers/calendar/other-reader.ts');
  const text = feed();
  const server = createServer((_, response) => response.end(text)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

  const until = new Date(from + 60 * dayMs).toISOString();
  const library = {
    label: 'ical.js reading the file',
    value: await medianTime(5, () => otherOccurrences(text, until)),
  };
  const first = await timeOf(() => calendarSources.addIcs({ url }, 'human'));
  report('ms', { label: 'connect the calendar and store its 5,000 entries', value: first }, library);

  const again = await medianTime(5, () => {
    clock.advance(minuteMs);
    return calendarSources.sync(undefined);
  });
  const stored = db.get('SELECT count(*) AS entries, max(rev) AS changes FROM calendar_events');
  if (stored?.entries !== series * occurrences || stored.changes !== 0) throw new Error(JSON.stringify(stored));
  report('ms', { label: 'read it again, unchanged: no entry is written', value: again }, library);

  const week = { from, to: from + weekMs };
  const bare = 'SELECT * FROM calendar_events WHERE owner_id = ? AND start_at < ? AND end_at > ?';
  report(
    'ms',
    { label: 'list a week', value: await medianTime(51, () => calendar.list('human', week.from, week.to)) },
    { label: 'its bare rows', value: await medianTime(51, () => db.all(bare, ['human', week.to, week.from])) },
  );
  server.close();
}
