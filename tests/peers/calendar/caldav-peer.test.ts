import { expect, onTestFinished, test } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { asSeen } from '../../../runtime/calendar/sources/connected.test-support.ts';
import { testServices } from '../../support/test-services.ts';
import { otherOccurrences } from './other-reader.ts';
import { startRadicale } from './radicale.ts';

const calendarType = { 'content-type': 'text/calendar' };

/** As a phone writes them: with a time zone, an alarm and lines of its own. */
function object(uid: string, ...lines: string[]): string {
  return [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Phone//EN',
    'BEGIN:VTIMEZONE',
    'TZID:Europe/Berlin',
    'BEGIN:STANDARD',
    'DTSTART:19701025T030000',
    'TZOFFSETFROM:+0200',
    'TZOFFSETTO:+0100',
    'RRULE:FREQ=YEARLY;BYMONTH=10;BYDAY=-1SU',
    'END:STANDARD',
    'BEGIN:DAYLIGHT',
    'DTSTART:19700329T020000',
    'TZOFFSETFROM:+0100',
    'TZOFFSETTO:+0200',
    'RRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=-1SU',
    'END:DAYLIGHT',
    'END:VTIMEZONE',
    'BEGIN:VEVENT',
    `UID:${uid}`,
    'DTSTAMP:20260301T000000Z',
    'DTSTART;TZID=Europe/Berlin:20260303T090000',
    'DTEND;TZID=Europe/Berlin:20260303T100000',
    ...lines,
    'BEGIN:VALARM',
    'ACTION:DISPLAY',
    'DESCRIPTION:Soon',
    'TRIGGER:-PT10M',
    'END:VALARM',
    'END:VEVENT',
    'END:VCALENDAR',
    '',
  ].join('\r\n');
}

async function connected(objects: Record<string, string>) {
  const server = await startRadicale();
  onTestFinished(server.stop);
  const calendar = await server.addCalendar('work', 'Work');
  const pathOf = (uid: string) => `${calendar}${uid}.ics`;
  const store = async (uid: string, text: string) => {
    expect((await server.send('PUT', pathOf(uid), text, calendarType)).status).toBeLessThan(300);
  };
  for (const [uid, text] of Object.entries(objects)) await store(uid, text);
  const services = await testServices();
  const { calendarSources, clock } = services;
  const { user: address, password } = server.login;
  await calendarSources.addCaldav({ address, password, server: server.url }, 'human');
  const entries = () => services.calendar.repo.appointments('human', 0, Number.MAX_SAFE_INTEGER);
  const entry = (title: string) =>
    entries().find((candidate) => candidate.title === title) ?? expect.fail(`No entry ${title}`);
  const sync = () => {
    clock.advance(minuteMs);
    return calendarSources.sync(undefined);
  };
  const lines = async (uid: string) => {
    const text = await (await server.send('GET', pathOf(uid))).text();
    return text
      .replace(/\r\n[ \t]/g, '')
      .split('\r\n')
      .filter(Boolean);
  };
  return { services, server, calendarSources, entries, entry, sync, lines, store, pathOf };
}

test('a change and an answer leave every other line that the server holds', async () => {
  const note = 'ä, long text. '.repeat(300).replaceAll(',', '\\,');
  const guests = ['ORGANIZER:mailto:boss@example.org', 'ATTENDEE;CN="Lee, Ann":mailto:ann@example.org'];
  const own = 'ATTENDEE;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:Dana@example.org';
  const { calendarSources, entry, lines } = await connected({
    plan: object('plan', 'SUMMARY:Plan', `DESCRIPTION:${note}`, 'X-COLOUR:red', 'ATTENDEE:mailto:ann@example.org'),
    invitation: object('invitation', 'SUMMARY:Invitation', ...guests, own),
  });
  const before = await lines('plan');
  await calendarSources.meetings.change('human', asSeen(entry('Plan')), () => ({ title: 'New plan' }));
  const after = await lines('plan');
  expect(before.filter((line) => !after.includes(line))).toEqual(['DTSTAMP:20260301T000000Z', 'SUMMARY:Plan']);
  expect(after.filter((line) => !before.includes(line)).map((line) => line.replace(/:\d{8}T.*/, ''))).toEqual(
    expect.arrayContaining(['DTSTAMP', 'SEQUENCE:1', 'SUMMARY:New plan']),
  );

  const invited = await lines('invitation');
  const answered = await calendarSources.meetings.reply(asSeen(entry('Invitation')), { answer: 'accepted' });
  expect(answered).toMatchObject({ reach: undefined, tellsOthers: false });
  expect(answered.entry?.meeting).toMatchObject({ response: 'accepted', organizer: 'boss@example.org' });
  const changed = (await lines('invitation')).filter((line) => !invited.includes(line));
  expect(changed).toEqual(['ATTENDEE;PARTSTAT=ACCEPTED:mailto:Dana@example.org']);
});

test('a series is read with its exceptions, and changed only in the person’s own app', async () => {
  const series = object(
    'series',
    'SUMMARY:Class',
    'RRULE:FREQ=WEEKLY;COUNT=5',
    'EXDATE;TZID=Europe/Berlin:20260310T090000',
  );
  const { calendarSources, entries } = await connected({ series });
  const found = entries().map(({ startAt, endAt }) =>
    [startAt, endAt].map((at) => new Date(at).toISOString()).join('/'),
  );
  expect(found).toEqual(otherOccurrences(series, '2026-05-01'));
  const first = asSeen(entries()[0]);
  const refusal = 'This entry is part of a series; change it in the calendar app.';
  await expect(calendarSources.meetings.change('human', first, () => ({ title: 'x' }))).rejects.toThrow(refusal);
  await expect(calendarSources.meetings.remove(first)).rejects.toThrow(refusal);
});

test('what another app changed or deleted meanwhile is not overrun, and a server that is gone deletes nothing', async () => {
  const { server, calendarSources, entry, sync, store, pathOf } = await connected({
    plan: object('plan', 'SUMMARY:Plan'),
    party: object('party', 'SUMMARY:Party'),
  });
  const { meetings } = calendarSources;
  const [plan, party] = [entry('Plan'), entry('Party')];
  await store('plan', object('plan', 'SUMMARY:Theirs'));
  const steps = [
    () => meetings.change('human', asSeen(plan), () => ({ notes: 'x' })),
    () => meetings.remove(asSeen(plan)),
    () => meetings.reply(asSeen(plan), { answer: 'accepted' }),
  ];
  for (const step of steps) {
    await expect(step()).rejects.toMatchObject({ code: 'conflict', now: { id: plan.id, title: 'Theirs' } });
  }
  await server.send('DELETE', pathOf('party'));
  expect(await meetings.remove(asSeen(party))).toBeUndefined();
  await sync();
  expect(entry('Theirs').id).toBe(plan.id);
  await server.stop();
  expect(await sync()).toMatchObject([{ status: 'error', error: 'The calendar server could not be reached.' }]);
  expect(entry('Theirs').id).toBe(plan.id);
});

test('what a phone has just put into the calendar is no free time', async () => {
  const { services, store } = await connected({ first: object('first', 'SUMMARY:First') });
  const at = (time: string) => Date.parse(`2026-03-03T${time}:00+01:00`);
  const book = (time: string) =>
    services.calendar.add({ text: 'Review', startAt: at(time), kind: 'event' }, 'agent_1').then(() => 'booked', String);
  const busy = async () => {
    await services.calendarSources.freshen();
    return services.calendar.busy('human', at('00:00'), at('23:00')).map(({ startAt }) => startAt);
  };
  expect(await busy()).toEqual([at('09:00')]);
  await store('second', object('second', 'SUMMARY:Second').replace('T090000', 'T130000').replace('T100000', 'T140000'));
  expect(await busy()).toEqual([at('09:00'), at('13:00')]);
  await store('third', object('third', 'SUMMARY:Third').replace('T090000', 'T150000').replace('T100000', 'T160000'));
  expect([await book('15:30'), await book('17:00')]).toEqual([expect.stringContaining('That time is taken'), 'booked']);
});
