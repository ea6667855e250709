import { expect, test } from 'vitest';
import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import type { StandIns } from '../../../tests/support/test-services.ts';
import { addLinkedPc } from '../linked-pc.test-support.ts';
import { calendarWho } from '../who/calendar-who.ts';
import { busyOfMany, freeGaps, freeSlotsOn, sharedGaps } from './free-slots.ts';
import { whenText } from './when-text.ts';

const zone = 'Europe/Berlin';
/** Spans as local clock times of one day. */
const spans = (text: string): TimeSpan[] =>
  text.split(' ').flatMap((span) => {
    const [startAt, endAt] = span.split('-').map((time) => Date.parse(`2026-03-03T${time}:00+01:00`));
    return startAt && endAt ? { startAt, endAt } : [];
  });
const texts = (found: TimeSpan[]) =>
  found.map(({ startAt, endAt }) => whenText(startAt, endAt, zone).slice(-11)).join(' ');
const day = (busy: string, more = {}) => {
  const [window] = spans('08:00-20:00');
  return { busy: spans(busy), from: window?.startAt ?? 0, to: window?.endAt ?? 0, ...more };
};

test.each([
  ['', {}, '08:00–20:00'],
  ['10:00-11:00', { bufferMin: 10 }, '08:00–09:50 11:10–20:00'],
  ['12:00-13:00 09:00-12:30 09:30-10:00', {}, '08:00–09:00 13:00–20:00'],
  ['08:29-19:31', {}, ''],
  ['08:30-19:30', {}, '08:00–08:30 19:30–20:00'],
  ['07:00-08:00 20:00-21:00', {}, '08:00–20:00'],
  ['', { from: Date.parse('2026-03-03T21:00:00+01:00') }, ''],
])('busy at "%s" with %o leaves "%s"', (busy, more, free) => {
  expect(texts(freeGaps(day(busy, more), 30))).toBe(free);
});

test('several calendars share the gaps that are long enough in each', () => {
  const members = [day('10:00-11:00'), day('08:00-09:00 11:20-19:00'), day('12:00-12:10')];
  expect(texts(sharedGaps(members, 30))).toBe('09:00–10:00 19:00–20:00');
  expect([sharedGaps([], 30), sharedGaps([...members, day('08:00-20:00')], 30)]).toEqual([[], []]);
});

/** Dana in Berlin, and Ann in New York on her own PC. */
async function withAnnsPc(online = true) {
  const asked: unknown[] = [];
  const answer = {
    tz: 'America/New_York',
    hours: { start: '09:00', end: '17:00' },
    bufferMin: 500,
    busy: [{ startAt: 5 }],
  };
  const devices: StandIns['devices'] = {
    isOnline: () => online,
    call: async (_, method, request) => {
      asked.push([method, request]);
      return answer;
    },
  };
  const company = await danasCompany({ devices });
  const { services, ann } = company;
  addLinkedPc(services.db, 'dev_ann00001', { name: 'Ann’s PC', personId: ann });
  const targets = ['human', ann].map((who) => calendarWho(services, who, (id) => (id === ann ? 'Ann' : 'Dana')));
  const search = { minutes: 30, zone, now: 0 };
  return { ...company, asked, targets, freeOn: (date: string) => freeSlotsOn(services, targets, { ...search, date }) };
}

test.each([
  // In between the clocks have changed in New York alone.
  ['2026-03-03', '15:00–20:00'],
  ['2026-03-10', '14:00–20:00'],
  ['2026-03-29', '15:00–20:00'],
  ['2026-10-25', '14:00–20:00'],
])('on %s a colleague overseas shares %s', async (date, free) => {
  const { freeOn, asked } = await withAnnsPc();
  expect(texts((await freeOn(date)).free)).toBe(free);
  expect(asked).toMatchObject([['calendar.ask', { op: 'busy' }]]);
});

test('on a day with a clock change the working hours and appointments keep to the wall clock', async () => {
  const { services } = await withAnnsPc();
  const dana = [calendarWho(services, 'human', () => 'Dana')];
  const slots = async (date: string, at: string) => {
    await services.calendar.add({ text: 'Call', kind: 'event', startAt: Date.parse(at) }, 'human');
    const { free } = await freeSlotsOn(services, dana, { date, minutes: 30, zone, now: Date.parse(at) - dayMs });
    return texts(free);
  };
  expect(await slots('2026-03-29', '2026-03-29T10:00:00+02:00')).toBe('08:00–09:50 11:10–20:00');
  expect(await slots('2026-10-25', '2026-10-25T10:00:00+01:00')).toBe('08:00–09:50 11:10–20:00');
});

test.each([
  ['a whole day', { all_day: 1 }, '08:00–20:00'],
  ['a whole day that is marked as taken', { all_day: 1, meeting: { takesTime: true } }, ''],
  ['an hour', {}, '08:00–09:50 11:10–20:00'],
  ['an hour that is marked as free', { meeting: { takesTime: false } }, '08:00–20:00'],
])('%s leaves "%s"', async (_, mark, free) => {
  const { services } = await withAnnsPc();
  const [span] = spans('all_day' in mark ? '00:00-23:59' : '10:00-11:00');
  const times = { start_at: span!.startAt, end_at: span!.endAt };
  insertRows(services.db, 'calendar_sources', { id: 'dav', owner_id: 'human' });
  insertRows(services.db, 'calendar_events', {
    id: 'cev_1',
    owner_id: 'human',
    kind: 'event',
    source_id: 'dav',
    ...times,
    ...mark,
  });
  const dana = [calendarWho(services, 'human', () => 'Dana')];
  expect(texts((await freeSlotsOn(services, dana, { date: '2026-03-03', minutes: 30, zone, now: 0 })).free)).toBe(free);
});

test('who cannot be reached is named, and the others are answered', async () => {
  const { services, freeOn, targets, ann } = await withAnnsPc(false);
  const why = 'Ann is offline (Ann’s PC).';
  expect(await freeOn('2026-03-03')).toMatchObject({ free: [{}], unreachable: [{ who: ann, name: 'Ann', why }] });
  const outside = calendarWho(services, ' Kim@Example.org ', String);
  const { members } = await busyOfMany(services, [...targets, outside], { from: 0, to: 1, zone });
  expect(members).toEqual([
    { who: 'human', name: 'Dana', busy: [] },
    { who: ann, name: 'Ann', unreachable: why },
    { who: 'kim@example.org', name: 'kim@example.org', unreachable: expect.stringContaining('free/busy') },
  ]);
});
