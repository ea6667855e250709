import { expect, test, vi } from 'vitest';
import type { SignInKind } from '../../../common/connectors/calendar-kinds.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { CalendarEntry, TimeSpan } from '../../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { HttpFailure } from '../../net/outgoing/http-json.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { CalendarProvider } from '../calendar-provider.ts';
import { asSeen } from '../sources/connected.test-support.ts';
import { CalendarRepo } from '../store/calendar-repo.ts';
import { signInExpired } from '../texts.ts';
import type { MeetingInput } from './meeting.ts';
import { MeetingWriter } from './meeting-writer.ts';

const meeting: MeetingInput = { title: ' Review ', startAt: 0, endAt: hourMs, attendees: ['Ann@Example.org', ' '] };

function source(id: string, more: Partial<CalendarSource> = {}): CalendarSource {
  const flags = { visible: true, writable: true, status: 'ok', createdAt: 1 } as const;
  return { id, ownerId: 'human', kind: 'caldav', label: id, ...flags, ...more };
}

/** Mirrors what the provider wrote as the runtime does. */
async function writerWith(
  sources: CalendarSource[],
  provider: Partial<CalendarProvider> = {},
  canSignIn: (kind: SignInKind) => boolean = () => true,
) {
  const { db, log } = await testServices();
  const entries = new CalendarRepo(db);
  const [needsReconnect, resync] = [vi.fn(), vi.fn()];
  const read = async () => ({ full: [] });
  const full = { read, put: async () => saved('a'), ...provider };
  const entryOf = (id: string): CalendarEntry => {
    const place = { ownerId: 'human', kind: 'event', setBy: 'sync', state: 'planned', readOnly: true } as const;
    const times = { startAt: 0, endAt: hourMs, createdAt: 1, updatedAt: 1 };
    return { id: `cev_${id}`, externalId: id, sourceId: 'dav', createdBy: 'system', rev: 0, ...place, ...times };
  };
  const writer = new MeetingWriter({
    entries,
    log,
    canSignIn,
    needsReconnect,
    resync,
    sources: {
      list: (ownerId) => sources.filter((one) => one.ownerId === ownerId),
      get: (id) => sources.find((one) => one.id === id),
    },
    mirror: {
      change(_, upserts, removals) {
        for (const id of removals) entries.delete(`cev_${id}`);
        for (const { externalId } of upserts)
          if (!entries.get(`cev_${externalId}`)) entries.insert(entryOf(externalId));
      },
    },
    providers: { ics: { read }, caldav: full, microsoft: full },
  });
  return { writer, entries, log, needsReconnect, resync };
}

const written = (externalId: string) => ({ externalId, startAt: 0, endAt: hourMs });
const saved = (externalId: string) => ({ entry: written(externalId), tellsOthers: false });

test.each<[string, CalendarSource[], string]>([
  ['none', [], 'No calendar connected on this PC can take appointments yet. Connect Google, Microsoft or iCloud first'],
  ['a link', [source('a', { kind: 'ics' })], 'The calendar link is read only (added by link). Connect'],
  [
    'a link and an expired sign-in',
    [source('a', { kind: 'ics' }), source('b', { kind: 'microsoft', status: 'reconnect' })],
    'Microsoft sign-in expired. Connect again.',
  ],
  ['a kind that this version lacks', [source('a', { kind: 'google' })], 'Google Calendar is a kind of calendar'],
])('with %s connected, no calendar takes a meeting and it says why', async (_, sources, reason) => {
  const { writer } = await writerWith(sources);
  expect(writer.writer('human')).toEqual({ reason: expect.stringContaining(reason) });
  await expect(writer.put('human', meeting, 'anyhow')).rejects.toThrow(reason);
});

test('only what can be connected here is advised', async () => {
  const { writer } = await writerWith([], {}, (kind) => kind === 'microsoft');
  const advice = 'Connect Microsoft or iCloud first: calendar.connect with microsoft or caldav.';
  expect(writer.writer('human')).toEqual({ reason: expect.stringContaining(advice) });
});

test('a meeting goes checked to the first calendar that can, and shows here at once', async () => {
  const put = vi.fn(async () => saved('a'));
  const { writer } = await writerWith([source('ics', { kind: 'ics' }), source('dav'), source('ms')], { put });
  expect((await writer.put('human', meeting, 'anyhow')).entry).toMatchObject({ id: 'cev_a', externalId: 'a' });
  const checked = { title: 'Review', startAt: 0, endAt: hourMs, attendees: ['ann@example.org'] };
  expect(put).toHaveBeenCalledWith(expect.objectContaining({ id: 'dav' }), checked);
  expect(writer.writer('human', 'none')).toMatchObject({ reason: expect.stringContaining('with this id') });
});

test('while the first calendar waits for a new sign-in, no other takes its meetings unasked', async () => {
  const expired = source('ms', { kind: 'microsoft', status: 'reconnect' });
  const { writer } = await writerWith([expired, source('dav')]);
  await expect(writer.put('human', meeting, 'anyhow')).rejects.toThrow('Microsoft sign-in expired. Connect again.');
  await writer.put('human', meeting, 'anyhow', 'dav');
});

test('a change hands on what was named, and a new remote id leaves one entry', async () => {
  const change = vi.fn(async () => saved('b'));
  const left = async () => ({ entry: undefined, tellsOthers: false });
  const hold = async (_: unknown, { externalId = '' }: CalendarEntry) => ({
    now: written(externalId),
    change,
    reply: left,
    remove: left,
  });
  const { writer, entries, resync } = await writerWith([source('dav')], { hold });
  const made = asSeen((await writer.put('human', meeting, 'anyhow')).entry);
  const given = ({ startAt }: TimeSpan) => ({ time: { startAt, endAt: 2 }, notes: ' ' });
  await expect(writer.change('per_ann00000', made, given)).rejects.toThrow("in someone else's calendar");
  const { entry: moved } = await writer.change('human', made, given);
  expect(change).toHaveBeenCalledWith({ time: { startAt: 0, endAt: 2 }, notes: '' });
  expect([moved.id, entries.get(made.id)]).toEqual(['cev_b', undefined]);

  expect((await writer.reply(asSeen(moved), { answer: 'declined' })).entry).toBeUndefined();
  expect([resync.mock.calls, entries.get(moved.id)]).toEqual([[['dav']], undefined]);
  await expect(writer.remove(asSeen(moved))).rejects.toThrow('No calendar entry with this id.');
});

const brokenBy = (code: string) => {
  const cause = Object.assign(new Error(), { code });
  return new OstrelError('unavailable', 'Not reached.', { cause });
};

test.each<[string, unknown, string | RegExp]>([
  ['a lost sign-in', signInExpired('caldav'), 'The calendar sign-in expired. Connect again.'],
  ['a status', new HttpFailure(500), /^The calendar server answered with HTTP 500.$/],
  ['a gateway that gave up', new HttpFailure(504), 'HTTP 504. It may have been written all the same'],
  ['a refusal', new OstrelError('conflict', 'It changed.'), 'It changed.'],
  ['silence', new OstrelError('timeout', 'No answer.'), 'No answer. It may have been written all the same'],
  ['a connection that broke', brokenBy('ECONNRESET'), 'Not reached. It may have been written all the same'],
  ['a connection that never was', brokenBy('ECONNREFUSED'), /^Not reached.$/],
  ['a fault', new TypeError('hidden-link'), 'The calendar server could not be written.'],
])('%s is told in plain words', async (_, failure, text) => {
  const { writer, log, needsReconnect } = await writerWith([source('dav')], { put: () => Promise.reject(failure) });
  await expect(writer.put('human', meeting, 'anyhow')).rejects.toThrow(text);
  expect(needsReconnect).toHaveBeenCalledTimes(failure instanceof ReconnectNeeded ? 1 : 0);
  expect(JSON.stringify(log)).not.toContain('hidden-link');
});

test.each<[Partial<MeetingInput>, string]>([
  [{ title: ' ' }, 'Give the entry a title.'],
  [{ endAt: 0 }, 'The end must be after the start.'],
  [{ startAt: Number.NaN }, 'The end must be after the start.'],
  [{ endAt: 32 * dayMs }, 'An entry is at most 31 days long.'],
  [{ attendees: ['Ann <ann@example.org>'] }, '"Ann <ann@example.org>" is no e-mail address.'],
  [{ attendees: Array.from({ length: 51 }, (_, n) => `a${n}@example.org`) }, 'At most 50 people per entry.'],
])('%o is refused', async (more, text) => {
  const { writer } = await writerWith([source('dav')]);
  await expect(writer.put('human', { ...meeting, ...more }, 'anyhow')).rejects.toThrow(text);
});
