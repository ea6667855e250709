import { createServer, type ServerResponse } from 'node:http';
import { expect, onTestFinished, test, vi } from 'vitest';
import { deferred } from '../../../common/deferred.ts';
import { newId } from '../../../common/ids.ts';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { closeAtOnce, listenOnLoopback } from '../../../fakes/loopback.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { ProviderEntry } from '../calendar-provider.ts';
import { CalendarMirror } from './calendar-mirror.ts';
import { CalendarSourceRepo } from './calendar-source-repo.ts';
import { SourceReader } from './source-reader.ts';

/** A calendar link that answers as the test says. */
async function linked(...titles: string[]) {
  const feed = {
    titles,
    startsAt: '20260303T090000Z',
    repeats: '',
    answer: undefined as ((response: ServerResponse) => unknown) | undefined,
  };
  const text = () =>
    [
      'BEGIN:VCALENDAR',
      'X-WR-CALNAME:Club',
      ...feed.titles.flatMap((title) => [
        'BEGIN:VEVENT',
        `UID:${title}`,
        `DTSTART:${feed.startsAt}`,
        ...(feed.repeats ? [`RRULE:${feed.repeats}`] : []),
        'DURATION:PT1H',
        `SUMMARY:${title}`,
        'END:VEVENT',
      ]),
      'END:VCALENDAR',
    ].join('\r\n');
  const server = createServer((_, response) => void (feed.answer ? feed.answer(response) : response.end(text())));
  const address = await listenOnLoopback(server);
  onTestFinished(() => closeAtOnce(server));
  const services = await testServices();
  const { calendarSources, calendar, bus, clock, db } = services;
  const url = `${address}/club.ics`;
  const events: string[] = [];
  // An event out of an open transaction may tell of what is then undone.
  const note = (event: string) => events.push(db.raw.inTransaction ? `${event} too early` : event);
  bus.on('calendar.upserted', ({ title }) => note(`+${title}`));
  bus.on('calendar.removed', () => note('-'));
  const source = await calendarSources.addIcs({ url }, 'human');
  const shown = () => calendar.repo.appointments('human', 0, Number.MAX_SAFE_INTEGER);
  const sync = async () => {
    clock.advance(minuteMs);
    return (await calendarSources.sync(source.id))[0];
  };
  return { services, calendarSources, feed, text, source, events, shown, sync, url };
}

test('the mirror follows its calendar, and an unchanged one writes and tells nothing', async () => {
  const { feed, source, events, shown, sync, calendarSources, services } = await linked('Training', 'Match');
  expect(source).toMatchObject({ label: 'Club', kind: 'ics', writable: false });
  expect(events.splice(0)).toEqual(['+Training', '+Match']);
  const before = shown();
  expect(await sync()).toMatchObject({ status: 'ok', lastSyncAt: services.clock.now() });
  expect([shown(), events]).toEqual([before, []]);

  feed.titles = ['Match', 'Party'];
  await sync();
  expect(events.splice(0)).toEqual(['-', '+Party']);
  calendarSources.update(source.id, { visible: false, color: 'red' });
  feed.titles = ['Match'];
  await sync();
  expect([shown(), events.splice(0)]).toEqual([[], ['-', '-']]);
  expect(calendarSources.update(source.id, { visible: true, color: '' })).not.toHaveProperty('color');
  expect(events.splice(0)).toEqual(['+Match']);
  // Should the runtime end halfway, the calendar can still be removed.
  const stood: unknown[] = [];
  services.secrets.observe(() => stood.push(...calendarSources.list('human')));
  await calendarSources.remove(source.id);
  expect([shown(), events, services.secrets.list(), stood]).toMatchObject([[], ['-'], [], [{ id: source.id }]]);
});

test('a link that this PC cannot read any more is told apart from one that is gone', async () => {
  const { services, sync } = await linked('Training');
  services.db.run("UPDATE secrets SET cipher = x'00'");
  expect(await sync()).toMatchObject({ status: 'error', error: expect.stringContaining('Re-enter its value') });
  services.db.run('DELETE FROM secrets');
  expect(await sync()).toMatchObject({ error: expect.stringContaining('Remove the calendar and add it again.') });
});

test('calendars are read before hours are offered or booked, and those that cannot be are named', async () => {
  const { feed, calendarSources, services } = await linked('Training');
  const span = { startAt: Date.parse('2026-03-03T12:00:00Z'), kind: 'event' } as const;
  const unread = async (days = 0) => {
    services.clock.advance(1000);
    await calendarSources.freshen();
    const from = services.clock.now() + days * dayMs;
    return calendarSources.unread('human', { from, to: from + hourMs });
  };
  expect(await unread()).toEqual([]);
  // Never read, those days would look free.
  expect(await unread(90)).toEqual(['Club (after 2026-05-01)']);
  feed.answer = answerWith(503, '');
  expect(await unread()).toEqual(['Club']);
  feed.answer = undefined;
  expect(await unread()).toEqual([]);
  feed.startsAt = '20260303T120000Z';
  await expect(services.calendar.add({ text: 'Lunch', ...span }, 'agent_1')).rejects.toThrow('That time is taken');
});

test.each([
  ['FREQ=YEARLY;BYWEEKNO=10,12', 1, ['Club (some of what repeats there)']],
  ['FREQ=DAILY;BYHOUR=9,14;UNTIL=20260101', undefined, []],
  ['FREQ=HOURLY;COUNT=3', 1, ['Club (some of what repeats there)']],
  ['FREQ=WEEKLY', undefined, []],
])('what repeats by %s leaves %j unclear, so its hours are not called free', async (repeats, unclear, unread) => {
  const { feed, sync, calendarSources, services } = await linked('Training');
  feed.repeats = repeats;
  expect((await sync())?.unclear).toEqual(unclear);
  const from = services.clock.now();
  expect(calendarSources.unread('human', { from, to: from + hourMs })).toEqual(unread);
});

test('a calendar that is connected already is not connected twice, and namesakes can be told apart', async () => {
  const { calendarSources, source, url, shown, services } = await linked('Training');
  // A colleague's stands in no list beside them.
  insertRows(services.db, 'calendar_sources', { id: 'cal_1', owner_id: newId('per'), kind: 'ics', label: 'Club' });
  calendarSources.update(source.id, { visible: false });
  const again = await calendarSources.addIcs({ url: url.replace('http:', 'HTTP:') }, 'human');
  expect([again, shown()]).toMatchObject([{ id: source.id, label: 'Club', visible: true }, [{}]]);
  services.clock.advance(dayMs);
  await calendarSources.addIcs({ url: `${url}?of=ann` }, 'human');
  const labels = ['Club · 2026-03-02', 'Club · 2026-03-03'];
  expect(calendarSources.list('human').map(({ label }) => label)).toEqual(labels);
});

test('whole days stay on their date when the person goes by the clocks of another place', async () => {
  const { feed, calendarSources, services, shown, sync } = await linked('Birthday');
  feed.startsAt = '20260303';
  await sync();
  calendarSources.start();
  onTestFinished(() => calendarSources.stop());
  services.settings.update({ profile: { timezone: 'America/New_York' } });
  await expect.poll(() => shown()[0]?.startAt).toBe(Date.parse('2026-03-03T00:00:00-05:00'));
});

test('what a colleague connected goes with their access', async () => {
  const { db, people, calendarSources } = await testServices();
  calendarSources.start();
  const { id } = people.save({ name: 'Pia' });
  insertRows(
    db,
    'calendar_sources',
    { id: 'cal_1', owner_id: id, kind: 'ics' },
    { id: 'cal_2', owner_id: 'human', kind: 'ics' },
  );
  people.revoke(id);
  await vi.waitFor(() => expect(calendarSources.list(id)).toEqual([]));
  expect(calendarSources.list('human')).toHaveLength(1);
});

const answerWith =
  (status: number, body: string, headers = {}) =>
  (response: ServerResponse) =>
    response.writeHead(status, headers).end(body);

test.each<[string, (response: ServerResponse) => unknown, string]>([
  ['is down', answerWith(503, ''), 'The calendar link answered with HTTP 503.'],
  ['was reset', answerWith(403, ''), 'The calendar link was refused (HTTP 403). It may have been reset.'],
  ['gives a page', answerWith(200, '<html>Sign in</html>'), 'The link did not return a calendar.'],
  ['breaks off', answerWith(200, 'BEGIN:VCALENDAR\r\nBEGIN:VEV'), 'The link returned only part of a calendar.'],
  ['stops halfway', (response) => halfway(response), 'The calendar link could not be read.'],
  ['hangs up', (response) => response.destroy(), 'The calendar link could not be reached.'],
  ['never ends', (response) => endless(response), 'The calendar is larger than 5 MB.'],
  ['leads in a circle', answerWith(302, '', { location: '/' }), 'The calendar link could not be reached.'],
])('when a calendar link %s, its appointments stay, and a new one is refused', async (_, answer, error) => {
  const { feed, shown, sync, calendarSources, url } = await linked('Training');
  const before = shown();
  feed.answer = answer;
  expect(await sync()).toMatchObject({ status: 'error', error });
  expect(shown()).toEqual(before);
  await expect(calendarSources.addIcs({ url }, 'human')).rejects.toThrow(error);
  feed.answer = undefined;
  expect(await sync()).toMatchObject({ status: 'ok' });
});

function halfway(response: ServerResponse): void {
  response.write('BEGIN:VCALENDAR', () => response.destroy());
}

function endless(response: ServerResponse): void {
  const more = () => {
    while (!response.destroyed && response.write('x'.repeat(100_000)));
    if (!response.destroyed) response.once('drain', more);
  };
  more();
}

test('a calendar that is removed while it is read leaves nothing behind', async () => {
  const { feed, text, source, shown, calendarSources, services } = await linked('Training');
  const asked = deferred<ServerResponse>();
  feed.answer = asked.resolve;
  services.clock.advance(minuteMs);
  const read = calendarSources.sync(source.id);
  const response = await asked.promise;
  expect(calendarSources.list('human')).toMatchObject([{ status: 'syncing' }]);
  await calendarSources.remove(source.id);
  response.end(text());
  expect([await read, shown()]).toEqual([[], []]);
});

/** Reads a calendar whose answers wait for the test. */
async function slowReader() {
  const services = await testServices();
  const sources = new CalendarSourceRepo(services.db, services.kv);
  const mirror = new CalendarMirror(services, sources);
  const flags = { label: '', visible: true, writable: true, status: 'ok', createdAt: 1 } as const;
  const source = { id: 'cal_1', ownerId: 'human', kind: 'caldav', ...flags } as const;
  sources.insert(source);
  const onServer: ProviderEntry[] = [];
  const answers = [deferred<void>(), deferred<void>()];
  const landed = vi.fn(async () => {});
  const read = vi.fn(async () => {
    const full = [...onServer];
    await answers[read.mock.calls.length - 1]?.promise;
    return { full, keep: () => sources.setState(source.id, { read: true }, 1) };
  });
  const nothing = () => {};
  const parts = { sources, mirror, zone: () => 'UTC', changed: nothing, needsReconnect: nothing, landed };
  const reader = new SourceReader(services, { ...parts, providers: { caldav: { read } } });
  return {
    reader,
    sources,
    source,
    onServer,
    answers,
    landed,
    read,
    entries: () => mirror.entries.bySource(source.id),
  };
}

test('what is written while a calendar is read outlasts that read', async () => {
  const { reader, source, onServer, answers, read, entries } = await slowReader();
  const done = reader.read(source.id, 'test');
  onServer.push({ externalId: 'new', startAt: 1, endAt: 2 });
  reader.change(source, onServer, []);
  for (const answer of answers) answer.resolve();
  await done;
  expect(read).toHaveBeenCalledTimes(2);
  expect(entries()).toMatchObject([{ externalId: 'new', rev: 0 }]);
});

test('who must have a calendar read anew gets that, however far a running read is', async () => {
  const { reader, source, onServer, answers, landed, entries } = await slowReader();
  for (const answer of answers) answer.resolve();
  landed.mockImplementationOnce(async () => {
    onServer.push({ externalId: 'late', startAt: 1, endAt: 2 });
    void reader.read(source.id, 'connect', true);
  });
  await reader.read(source.id, 'test');
  expect(entries()).toMatchObject([{ externalId: 'late' }]);
});

test('a read that ends after its calendar was removed keeps nothing of it', async () => {
  const { reader, sources, source, answers } = await slowReader();
  const done = reader.read(source.id, 'test');
  sources.delete(source.id);
  answers[0]?.resolve();
  await done;
  expect(sources.state(source.id)).toEqual({});
});
