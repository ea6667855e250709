import { expect, onTestFinished, test } from 'vitest';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { FakeGoogleCalendar } from '../../../fakes/fake-google-calendar.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import type { MeetingChange } from '../meetings/meeting.ts';
import { asSeen, signedIn } from '../sources/connected.test-support.ts';
import { GoogleCalendarApi } from './google-calendar-api.ts';

const startAt = Date.parse('2026-03-03T09:00:00Z');
const time = {
  start: { dateTime: '2026-03-03T10:00:00+01:00', timeZone: 'Europe/Berlin' },
  end: { dateTime: '2026-03-03T11:00:00+01:00' },
};

async function connected(...events: Parameters<FakeGoogleCalendar['store']>[0][]) {
  const google = new FakeGoogleCalendar();
  for (const event of events) google.store({ ...time, ...event });
  const parts = await signedIn('google', google);
  const titles = () => parts.entries().map(({ title }) => title);
  return { google, titles, ...parts };
}

test('a Google calendar is read whole once, and then only what changed', async () => {
  const declined = { attendees: [{ self: true, responseStatus: 'declined' }] };
  const copy = { extendedProperties: { private: { pcId: 'pc', eventId: 'cev' } } };
  const { google, titles, source, sync, entries } = await connected(
    { id: 'a', summary: 'Plan', description: 'One<br>two &amp; <b>three</b>', location: 'Room 1' },
    { id: 'series_20260304', summary: 'Holiday', start: { date: '2026-03-04' }, end: { date: '2026-03-04' } },
    { id: 'series_20260305', summary: 'Holiday', start: { date: '2026-03-05' }, end: { date: '2026-03-06' } },
    { id: 'series_R20260306T090000_20260306T090000Z', summary: 'Split off' },
    { id: 'no', summary: 'Declined', ...declined },
    { id: 'copy', summary: 'Own', ...copy },
  );
  expect(source()).toMatchObject({ label: 'dana@example.org', status: 'ok', writable: true, meetingKinds: ['meet'] });
  expect(titles()).toEqual(['Plan', 'Split off', 'Holiday', 'Holiday']);
  expect(entries()[0]).toMatchObject({
    notes: 'Room 1\n\nOne\ntwo & three',
    tz: 'Europe/Berlin',
    startAt,
    meeting: { location: 'Room 1', response: 'organizer' },
  });
  expect(entries()[2]).toMatchObject({ allDay: true, endAt: Date.parse('2026-03-05T00:00:00+01:00') });

  google.store({ ...time, id: 'a', summary: 'New plan' });
  google.store({ ...time, id: 'series', status: 'cancelled' });
  await sync();
  expect(google.requests.filter(({ line }) => line === 'GET /calendars/primary/events').at(-1)?.query).toMatchObject({
    syncToken: expect.any(String),
  });
  expect(titles()).toEqual(['New plan', 'Split off']);
});

test('two PCs that copy an entry at the same time make it once', async () => {
  const google = new FakeGoogleCalendar();
  onTestFinished(() => google.close());
  const { TAMSEL_GOOGLE_CALENDAR: base = '' } = await google.listen();
  const api = new GoogleCalendarApi(base, async () => 'access-1');
  await Promise.all(['Bank', 'Bank'].map((summary) => api.putEvent('primary', 'b', { ...time, summary })));
  expect(google.event('b')).toMatchObject({ summary: 'Bank' });
});

test('whole days follow the person into another time zone', async () => {
  const day = { start: { date: '2026-03-04' }, end: { date: '2026-03-05' } };
  const { services, entries, sync } = await connected({ id: 'a', ...day });
  services.settings.update({ profile: { timezone: 'America/New_York' } });
  await sync();
  expect(entries()).toMatchObject([{ startAt: Date.parse('2026-03-04T00:00:00-05:00') }]);
});

test.each([
  ['is down', { status: 503, body: {} }, 'Google Calendar answered with HTTP 503.'],
  ['answers nonsense', { body: '<html>' }, 'Google Calendar sent an answer that could not be read.'],
  ['answers something else', { body: {} }, 'Google Calendar sent an answer that could not be read.'],
  ['answers nothing', { body: '' }, 'Google Calendar sent an answer that could not be read.'],
])('when Google %s, the appointments stay', async (_, answer, error) => {
  const { google, titles, sync } = await connected({ id: 'a', summary: 'Plan' });
  google.intrude = ({ line }) => (line.startsWith('GET') ? answer : undefined);
  expect(await sync()).toMatchObject({ status: 'error', error });
  expect(titles()).toEqual(['Plan']);
  google.intrude = undefined;
  expect(await sync()).toMatchObject({ status: 'ok' });
});

test('an expired token is renewed, a lost sign-in is said, and a refused sync token means a whole read', async () => {
  const { google, titles, sync, signIn } = await connected({ id: 'a', summary: 'Plan' }, { id: 'b', summary: 'Old' });
  google.calendars.get('primary')?.delete('b');
  google.intrude = ({ line, authorization }) => {
    if (authorization === 'Bearer access-1') return { status: 401, body: {} };
    const isChangesRead = line === 'GET /calendars/primary/events' && google.requests.at(-1)?.query.syncToken;
    return isChangesRead ? { status: 410, body: {} } : undefined;
  };
  expect(await sync()).toMatchObject({ status: 'ok' });
  expect(titles()).toEqual(['Plan']);
  google.intrude = () => ({ status: 401, body: {} });
  signIn.failure = { status: 400, error: 'invalid_grant' };
  expect(await sync()).toMatchObject({ status: 'reconnect', error: 'Google sign-in expired. Connect again.' });
  expect(titles()).toEqual(['Plan']);
});

test('a change names nothing but what the person changed', async () => {
  const guests = Array.from({ length: 60 }, (_, index) => ({
    email: `g${index}@example.org`,
    responseStatus: 'accepted',
  }));
  const long = `<p>${'long '.repeat(1000)}</p>`;
  const stored = {
    id: 'a',
    summary: 'Plan',
    description: long,
    location: 'Room 1',
    attendees: guests,
    reminders: { useDefault: false },
  };
  const { google, calendarSources, entries, services } = await connected(stored);
  const [entry] = entries();
  const change = (fields: MeetingChange) =>
    calendarSources.meetings.change('human', asSeen(entries()[0]), () => fields);

  const moved = await change({ time: { startAt: startAt + dayMs, endAt: startAt + dayMs + hourMs } });
  expect(moved.entry).toMatchObject({ id: entry?.id, startAt: startAt + dayMs, title: 'Plan' });
  expect(google.event('a')).toMatchObject({ ...stored, start: { timeZone: 'Europe/Berlin' } });

  await change({ invite: ['new@example.org', 'g1@example.org'], uninvite: ['g0@example.org'] });
  expect(google.event('a')?.attendees).toEqual([...guests.slice(1), { email: 'new@example.org' }]);
  await change({ time: { startAt, endAt: startAt + dayMs, allDay: true }, location: '', online: 'meet' });
  expect(google.event('a')).toMatchObject({ start: { date: '2026-03-03' }, end: { date: '2026-03-04' }, location: '' });
  const zoomed = await change({ online: 'https://zoom.us/j/1' });
  expect(zoomed.entry.meeting).toMatchObject({ joinUrl: 'https://zoom.us/j/1', location: 'https://zoom.us/j/1' });

  google.intrude = ({ line }) =>
    void (line.startsWith('PATCH') && google.store({ ...google.event('a')!, summary: 'Theirs' }));
  await expect(change({ title: 'Mine' })).rejects.toMatchObject({ code: 'conflict', now: { title: 'Theirs' } });
  expect(google.event('a')?.summary).toBe('Theirs');
  expect(services.log.entries.some(({ message }) => message === 'calendar entry not written')).toBe(true);
});

test('one occurrence that was moved at Google stays there, and one that is gone is said to be', async () => {
  const id = 'series_20260303T090000Z';
  const { google, calendarSources, entries } = await connected({ id, summary: 'Class' });
  const { meetings } = calendarSources;
  const seen = asSeen(entries()[0]);
  const at = (hour: string) => ({ dateTime: `2026-03-03T${hour}:00:00Z` });
  google.store({ id, summary: 'Class', start: at('12'), end: at('13') });
  await expect(meetings.remove(seen)).rejects.toMatchObject({
    code: 'conflict',
    now: { startAt: startAt + 3 * hourMs },
  });
  // Moved once more as it is about to be deleted.
  google.intrude = ({ line }) =>
    void (line.startsWith('DELETE') && google.store({ id, summary: 'Class', start: at('14'), end: at('15') }));
  await expect(meetings.remove(asSeen(entries()[0]))).rejects.toMatchObject({ now: { startAt: startAt + 5 * hourMs } });
  google.intrude = undefined;
  google.store({ id, status: 'cancelled' });
  await expect(meetings.change('human', asSeen(entries()[0]), () => ({ title: 'x' }))).rejects.toThrow('no longer in');
  expect([google.event(id)?.status, entries()]).toEqual(['cancelled', []]);
});

test('a meeting is made with a link, answered and cancelled', async () => {
  const organizer = { email: 'boss@example.org' };
  const attendees = [
    { email: 'dana@example.org', self: true, responseStatus: 'needsAction' },
    { email: 'b@example.org', comment: 'x' },
  ];
  const { google, calendarSources, entries } = await connected({
    id: 'invitation',
    summary: 'Invited',
    organizer,
    attendees,
  });
  const meeting = {
    title: 'Review',
    startAt: startAt + dayMs,
    endAt: startAt + dayMs + hourMs,
    online: 'any',
  } as const;
  const invited = { ...meeting, attendees: ['b@example.org'] };
  const { entry: made, ...others } = await calendarSources.meetings.put('human', invited, 'anyhow');
  expect(others).toEqual({ tellsOthers: true });
  expect(made).toMatchObject({ title: 'Review', meeting: { joinUrl: 'https://meet.google.com/new-link' } });
  expect(google.requests.at(-1)).toMatchObject({
    query: { sendUpdates: 'all' },
    body: { attendees: [{ email: 'b@example.org' }] },
  });

  const [invitation] = entries();
  const answered = await calendarSources.meetings.reply(asSeen(invitation), { answer: 'tentative', comment: 'maybe' });
  expect(answered.entry?.meeting?.response).toBe('tentative');
  expect(google.event('invitation')?.attendees).toEqual([
    { ...attendees[0], responseStatus: 'tentative', comment: 'maybe' },
    attendees[1],
  ]);
  expect((await calendarSources.meetings.reply(asSeen(answered.entry), { answer: 'declined' })).entry).toBeUndefined();
  expect(await calendarSources.meetings.remove(asSeen(made), 'Ill')).toMatchObject({ leftComment: true });
  expect([entries(), google.event(made.externalId!)?.status]).toEqual([[], 'cancelled']);
});

test('of agents that want the same free hour at once one gets it, and the others hear what is there', async () => {
  const { services, entries } = await connected();
  services.settings.update({ security: { mode: 'trust' } });
  const book = (name: string, start: string, id?: CalendarEntry) => {
    const agent = services.agents.create({ name, createdBy: 'human' });
    const args = id ? { action: 'change', ...asSeen(id) } : { action: 'create', title: name };
    return toolsOf(services, agent.id)('calendar.meeting', { ...args, start, minutes: 60 });
  };
  const answers = await Promise.all(['Ada', 'Ben', 'Cleo', 'Dev'].map((name) => book(name, '2026-03-04 10:00')));
  expect(answers.filter(({ isError }) => !isError)).toHaveLength(1);
  for (const { isError, text } of answers)
    if (isError) expect(text).toContain('busy then: Wed 4 Mar 2026, 10:00–11:00');
  expect(entries()).toHaveLength(1);

  await book('Eve', '2026-03-05 10:00');
  const moved = await book('Fay', '2026-03-04 10:30', entries()[1]);
  expect(moved.text).toContain('something else, too: Wed 4 Mar 2026, 10:00–11:00');
  expect(() => services.calendar.remove(entries()[0]!.id, 'human')).toThrow('its tool calendar.meeting');
});

test('an agent hears that it moved or cancelled one date of a series, and not the series', async () => {
  const { services, entries } = await connected({ id: 'class_20260303T090000Z', recurringEventId: 'class' });
  services.settings.update({ security: { mode: 'trust' } });
  const call = toolsOf(services, services.agents.create({ name: 'Ada', createdBy: 'human' }).id);
  for (const step of [{ action: 'change', start: '2026-03-04 10:00' }, { action: 'cancel' }])
    expect((await call('calendar.meeting', { ...step, ...asSeen(entries()[0]) })).text).toContain(
      'one date of a series',
    );
  expect(entries()).toEqual([]);
});

test.each([
  [undefined, 'date', 'needsAction', 'declined'],
  [true, 'series', 'declined', 'needsAction'],
])('an answer with wholeSeries %s is for the %s', async (wholeSeries, answered, ofSeries, ofDate) => {
  const attendees = [{ email: 'dana@example.org', self: true, responseStatus: 'needsAction' }];
  const invitation = { organizer: { email: 'boss@example.org' }, attendees };
  const date = { ...invitation, id: 'class_20260303T090000Z', recurringEventId: 'class' };
  const { google, calendarSources, entries } = await connected(date);
  google.store({ ...time, ...invitation, id: 'class' });
  const reply = { answer: 'declined', wholeSeries } as const;
  expect(await calendarSources.meetings.reply(asSeen(entries()[0]), reply)).toMatchObject({ reach: answered });
  const answers = ['class', date.id].map((id) => google.event(id)?.attendees);
  expect(answers).toMatchObject([[{ responseStatus: ofSeries }], [{ responseStatus: ofDate }]]);
});

test('an entry takes the time that it is marked with at Google', async () => {
  const day = { start: { date: '2026-03-04' }, end: { date: '2026-03-05' } };
  const { services } = await connected(
    { id: 'a', transparency: 'transparent' },
    { id: 'b', ...day },
    { id: 'c', ...day, transparency: 'transparent' },
  );
  const busy = services.calendar.busy('human', 0, Number.MAX_SAFE_INTEGER);
  expect(busy).toEqual([
    { startAt: Date.parse('2026-03-04T00:00:00+01:00'), endAt: Date.parse('2026-03-05T00:00:00+01:00') },
  ]);
});

test('a calendar that was connected without permission to read counts as unread, not as free', async () => {
  const { services, calendarSources, signIn, source } = await connected({ id: 'a' });
  signIn.answer = { scope: 'https://www.googleapis.com/auth/calendar.app.created' };
  const { google: consent } = calendarSources.signIns;
  await fetch((await consent.connect()).authUrl);
  await expect.poll(() => consent.waiting).toBe(false);
  services.clock.advance(60_000);
  await calendarSources.freshen();
  expect(source()).toMatchObject({ status: 'reconnect', error: expect.stringContaining('permission to read') });
  const from = services.clock.now();
  expect(calendarSources.unread('human', { from, to: from + hourMs })).toEqual(['dana@example.org']);
});

test('another Google account does not take the place of the connected one', async () => {
  const { google, calendarSources, titles, sync, signIn } = await connected({ id: 'a', summary: 'Plan' });
  const { google: consent } = calendarSources.signIns;
  const again = async () => {
    const { authUrl } = await consent.connect();
    await fetch(authUrl);
    await expect.poll(() => consent.waiting).toBe(false);
    return consent.lastError;
  };
  expect(await again()).toBeUndefined();
  google.store({ ...time, id: 'b', summary: 'Other', organizer: { self: true, email: 'kim@example.org' } });
  expect(await again()).toMatch(/signed in as kim@example.org, and "dana@example.org" is a calendar of dana@/);
  google.intrude = () => ({ status: 503 });
  expect(await again()).toContain('did not say whose');
  google.intrude = undefined;
  google.store({ ...time, id: 'b', summary: 'Other' });
  await sync();
  expect([titles(), signIn.asked.at(-1)?.grant_type]).toEqual([['Plan', 'Other'], 'authorization_code']);
});
