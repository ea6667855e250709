import { expect, test } from 'vitest';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { FakeOutlook, joinPart } from '../../../fakes/fake-outlook.ts';
import type { MeetingChange } from '../meetings/meeting.ts';
import { asSeen, signedIn } from '../sources/connected.test-support.ts';

const startAt = Date.parse('2026-03-03T09:00:00Z');
const time = { start: { dateTime: '2026-03-03T09:00:00.0000000' }, end: { dateTime: '2026-03-03T10:00:00.0000000' } };

async function connected(...events: Parameters<FakeOutlook['store']>[0][]) {
  const outlook = new FakeOutlook();
  for (const event of events) outlook.store({ ...time, ...event });
  outlook.pageSize = 2;
  const parts = await signedIn('microsoft', outlook);
  const titles = () => parts.entries().map(({ title }) => title);
  return { outlook, titles, ...parts };
}

test('an Outlook calendar is read page by page', async () => {
  const { source, entries, calendarSources } = await connected(
    {
      id: 'a',
      subject: 'Plan',
      location: { displayName: 'Room 1' },
      organizer: { emailAddress: { address: 'dana@example.org' } },
    },
    {
      id: 'b',
      subject: 'Trip',
      isAllDay: true,
      start: { dateTime: '2026-03-04T00:00:00' },
      end: { dateTime: '2026-03-06T00:00:00' },
    },
    { id: 'c', subject: 'Cancelled', isCancelled: true },
    { id: 'd', subject: 'Declined', isOrganizer: false, responseStatus: { response: 'declined' } },
    { id: 'e', subject: 'Invited', isOrganizer: false, responseStatus: { response: 'notResponded' } },
  );
  expect(source()).toMatchObject({ label: 'Dana@example.org', writable: true, meetingKinds: ['teams'] });
  expect(entries()).toMatchObject([
    { title: 'Plan', startAt, endAt: startAt + hourMs, meeting: { location: 'Room 1', response: 'organizer' } },
    { title: 'Invited', meeting: { response: 'invited' } },
    { title: 'Trip', allDay: true, endAt: Date.parse('2026-03-06T00:00:00+01:00') },
  ]);
  expect(calendarSources.signIns.microsoft.status()).toMatchObject({
    configured: true,
    connected: true,
    sourceId: source()?.id,
  });
});

test.each([
  ['is busy', { status: 429 }, 'Outlook is busy. Try again in a moment.'],
  ['answers nonsense', { body: 'x' }, 'Outlook sent an answer that could not be read.'],
  [
    'leads elsewhere',
    { body: { value: [], '@odata.nextLink': 'https://example.org/' } },
    'Outlook sent an answer that could not be read.',
  ],
])('when Outlook %s, the appointments stay', async (_, answer, error) => {
  const { outlook, titles, sync } = await connected({ id: 'a', subject: 'Plan' });
  outlook.intrude = () => answer;
  expect(await sync()).toMatchObject({ status: 'error', error });
  expect(titles()).toEqual(['Plan']);
});

test('a change names nothing but what the person changed', async () => {
  const guests = Array.from({ length: 60 }, (_, index) => ({
    emailAddress: { address: `G${index}@example.org` },
    type: 'optional',
  }));
  const body = { contentType: 'html', content: `<p>${'long '.repeat(1000)}</p>` };
  const stored = { id: 'a', subject: 'Plan', body, location: { displayName: 'Room 1' }, attendees: guests };
  const { outlook, calendarSources, entries } = await connected(stored);
  const [entry] = entries();
  const change = (fields: MeetingChange) =>
    calendarSources.meetings.change('human', asSeen(entries()[0]), () => fields);
  const moved = await change({ time: { startAt: startAt + dayMs, endAt: startAt + dayMs + hourMs } });
  expect(moved.entry).toMatchObject({ id: entry?.id, startAt: startAt + dayMs });
  expect(outlook.events.get('a')).toMatchObject(stored);
  await change({ invite: ['g1@example.org', 'new@example.org'], uninvite: ['g0@example.org'] });
  const added = { emailAddress: { address: 'new@example.org' }, type: 'required' };
  expect(outlook.events.get('a')?.attendees).toEqual([...guests.slice(1), added]);
});

test('what was moved in Outlook is neither changed, answered nor cancelled at its old time', async () => {
  const { outlook, calendarSources, entries } = await connected({ id: 'a', subject: 'Plan' });
  const { meetings } = calendarSources;
  const seen = asSeen(entries()[0]);
  outlook.store({ id: 'a', start: time.end, end: { dateTime: '2026-03-03T11:00:00.0000000' } });
  for (const step of [
    () => meetings.change('human', seen, () => ({ title: 'x' })),
    () => meetings.reply(seen, { answer: 'accepted' }),
    () => meetings.remove(seen),
  ]) {
    await expect(step()).rejects.toMatchObject({ code: 'conflict', now: { startAt: startAt + hourMs } });
  }
  expect(outlook.requests.filter(({ line }) => !line.startsWith('GET'))).toEqual([]);
});

test.each([
  ['cannot be read back', 'GET /me/events/', 503, 'unknown_effect'],
  ['a gateway gave up on', 'POST /me/events', 504, 'unknown_effect'],
  ['was refused', 'POST /me/events', 503, 'unavailable'],
])('a meeting that %s', async (_, request, status, code) => {
  const { outlook, calendarSources } = await connected();
  outlook.intrude = ({ line }) => (line.startsWith(request) ? { status } : undefined);
  const made = calendarSources.meetings.put('human', { title: 'Review', startAt, endAt: startAt + hourMs }, 'anyhow');
  await expect(made).rejects.toMatchObject({ code });
});

test('new notes leave an online meeting its way to join', async () => {
  const { outlook, calendarSources } = await connected();
  const meeting = { title: 'Review', startAt, endAt: startAt + hourMs, notes: 'Old', online: 'teams' } as const;
  const { entry: made } = await calendarSources.meetings.put('human', meeting, 'anyhow');
  expect(made.meeting?.joinUrl).toMatch(/^https:\/\/teams\.microsoft\.com/);
  const changed = await calendarSources.meetings.change('human', asSeen(made), () => ({ notes: 'New <plan>' }));
  expect(changed.entry.meeting?.joinUrl).toBe(made.meeting?.joinUrl);
  expect(outlook.events.get(made.externalId!)?.body).toEqual({
    contentType: 'html',
    content: `<div>New &lt;plan&gt;</div>${joinPart}`,
  });
});

test('an invitation is answered, a meeting cancelled, and other people’s free time asked for', async () => {
  const attendees = [{ emailAddress: { address: 'ann@example.org' } }];
  const { outlook, calendarSources, entries } = await connected(
    { id: 'a', subject: 'Invited', isOrganizer: false, seriesMasterId: 's' },
    { id: 'b', subject: 'Mine', attendees },
  );
  const [invited, mine] = entries();
  const { meetings } = calendarSources;
  outlook.intrude = ({ line }) => (line.startsWith('POST /me/events/s/') ? { status: 202 } : undefined);
  await meetings.reply(asSeen(invited), { answer: 'tentative', wholeSeries: true });
  const accepted = await meetings.reply(asSeen(invited), { answer: 'accepted', comment: 'Yes' });
  expect(accepted).toMatchObject({ reach: 'date', tellsOthers: true, entry: { meeting: { response: 'accepted' } } });
  expect((await meetings.reply(asSeen(accepted.entry), { answer: 'declined' })).entry).toBeUndefined();
  await calendarSources.meetings.remove(asSeen(mine), 'Ill');
  expect(entries()).toEqual([]);
  expect(outlook.requests.filter(({ body }) => body).map(({ line, body }) => [line, body?.comment])).toEqual([
    ['POST /me/events/s/tentativelyAccept', undefined],
    ['POST /me/events/a/accept', 'Yes'],
    ['POST /me/events/a/decline', undefined],
    ['POST /me/events/b/cancel', 'Ill'],
  ]);

  const people = Array.from({ length: 45 }, (_, index) => `p${index}@example.org`);
  const busy = await calendarSources.meetings.freeBusy(
    'human',
    [...people, 'x@example.org', 'y@example.org'],
    0,
    hourMs,
  );
  expect(outlook.requests.filter(({ line }) => line.endsWith('getSchedule'))).toHaveLength(3);
  const unknown = 'Their calendar does not share free/busy with this account.';
  expect([busy[0], ...busy.slice(45)]).toEqual([
    { address: 'p0@example.org', busy: [{ startAt: 0, endAt: hourMs }] },
    { address: 'x@example.org', unknown },
    { address: 'y@example.org', unknown },
  ]);
});
