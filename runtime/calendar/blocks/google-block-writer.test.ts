import { expect, test, vi } from 'vitest';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { HttpFailure } from '../../net/outgoing/http-json.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import { giveTask } from '../../tasks/work/giving/give-task.ts';
import { signInExpired } from '../texts.ts';
import type { BlockEvent } from './block-event.ts';
import { type BlocksApi, GoogleBlockWriter } from './google-block-writer.ts';

const startAt = Date.parse('2026-03-03T10:00:00+01:00');
const midnight = Date.parse('2026-03-03T00:00:00+01:00');
const window = { from: midnight, to: midnight + dayMs };

/** The owner's company, connected to a Google account that keeps its calendars here. */
async function connected(account: Partial<CalendarSource> = {}) {
  const company = await danasCompany();
  const { services } = company;
  const place = { id: 'cal_1', ownerId: 'human', kind: 'google', label: 'Google', secretId: 'sec_1' } as const;
  const source: CalendarSource = { ...place, visible: true, writable: true, status: 'ok', createdAt: 1, ...account };
  const calendars = new Map<string, Map<string, BlockEvent>>();
  const calls: string[] = [];
  const eventsOf = (id: string) => {
    const events = calendars.get(id);
    if (!events) throw new HttpFailure(404);
    return events;
  };
  const api: BlocksApi = {
    async createCalendar(summary) {
      const id = `${summary} ${calls.push('create')}`;
      calendars.set(id, new Map());
      return id;
    },
    listEvents: async (id) => ({ items: [...eventsOf(id)].map(([key, event]) => ({ id: key, ...event })) }),
    putEvent: async (id, key, event) => eventsOf(id).set(key, event) && calls.push(`put ${event.summary}`),
    deleteEvent: async (id, key) => calendars.get(id)?.delete(key) && calls.push('delete'),
  };
  const needsReconnect = vi.fn();
  const writer = new GoogleBlockWriter(services, {
    sources: { list: () => [source], get: () => source, patch: (_, fields) => Object.assign(source, fields) },
    google: { api: () => api, canWriteScope: () => true },
    selfPc: () => 'pc_1',
    zone: () => company.zone,
    needsReconnect,
  });
  writer.start();
  services.calendar.onLocalChange((change) => writer.changed(change));
  const blocks = () => [...calendars.values()].flatMap((events) => [...events.values()]);
  const shows = (...summaries: string[]) =>
    vi.waitFor(() => expect(blocks().map(({ summary }) => summary)).toEqual(summaries));
  return { ...company, source, writer, api, calendars, calls, blocks, shows, needsReconnect };
}

test('a partner’s account gets their own to-dos, and none of the owner’s', async () => {
  const { services, ann, shows, calls } = await connected({ pcDeviceId: 'pc_1' });
  vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  await services.calendar.add({ text: 'Taxes', startAt }, 'human');
  await services.calendar.add({ text: 'Fetch the keys', startAt }, ann);
  await shows('Fetch the keys');
  expect(calls).not.toContain('put Taxes');
});

test('each change of the person’s own calendar is copied at once', async () => {
  const { services, ann, blocks, shows, calls } = await connected({ pcDeviceId: 'pc_1' });
  const { event } = await services.calendar.add({ text: 'Bank', kind: 'event', startAt }, 'human');
  await services.calendar.add({ text: 'Ann’s', kind: 'event', startAt }, ann);
  const { event: todo } = await services.calendar.add({ text: 'Taxes', startAt: midnight }, 'human');
  await shows('Bank', 'Taxes');
  expect(blocks()).toMatchObject([
    { start: { dateTime: '2026-03-03T09:00:00.000Z' }, end: { dateTime: '2026-03-03T10:00:00.000Z' } },
    { start: { date: '2026-03-03' }, end: { date: '2026-03-04' }, transparency: 'opaque' },
  ]);

  services.tasks.finish(todo.id, { status: 'done', summary: 'Sent.' }, 'human');
  await shows('Bank', '✓ Taxes');
  services.calendar.remove(event.id, 'human');
  await shows('✓ Taxes');
  const { event: call } = await services.calendar.add({ text: 'Call Ben', startAt }, 'human');
  services.tasks.update(call.id, { private: true }, 'human');
  await vi.waitFor(() => expect(blocks()).toMatchObject([{}, { summary: 'Call Ben', visibility: 'private' }]));
  giveTask(services, call.id, { kind: 'human', id: ann }, 'human');
  await shows('✓ Taxes');
  expect(calls.filter((call) => call === 'create')).toHaveLength(1);
});

test('a read repairs what differs, also when the person deleted the whole calendar', async () => {
  const { services, source, writer, calendars, calls, shows } = await connected({ pcDeviceId: 'pc_1' });
  const { event } = await services.calendar.add({ text: 'Bank', kind: 'event', startAt }, 'human');
  await services.calendar.add({ text: 'Lunch', kind: 'event', startAt: startAt + 2 * hourMs }, 'human');
  await shows('Bank', 'Lunch');
  calls.length = 0;
  await writer.reconcile(source, window);
  expect(calls).toEqual([]);

  writer.stop();
  services.calendar.move(event.id, startAt + hourMs, startAt + 2 * hourMs, 0, 'human');
  services.tasks.create({ title: 'Post', kind: 'todo', assigneeKind: 'human', createdBy: 'human', at: startAt });
  await writer.reconcile(source, window);
  expect(calls).toEqual(['put Post', 'put Bank']);
  services.calendar.remove(event.id, 'human');
  await writer.reconcile(source, window);
  expect(calls.at(-1)).toBe('delete');

  calendars.clear();
  await writer.reconcile(source, window);
  expect(calls.slice(3)).toEqual(['create', 'put Post', 'put Lunch']);
});

test('two PCs that are signed in to one account keep one calendar there, and each entry once', async () => {
  const { services, source, writer, api, calendars, shows } = await connected({ pcDeviceId: 'pc_1' });
  const { event } = await services.calendar.add({ text: 'Bank', kind: 'event', startAt }, 'human');
  await shows('Bank');

  const there: CalendarSource = { ...source, id: 'cal_2', pcDeviceId: 'pc_2', writeCalendarId: undefined };
  const laptop = new GoogleBlockWriter(services, {
    sources: { list: () => [there], get: () => there, patch: (_, fields) => Object.assign(there, fields) },
    google: { api: () => api, canWriteScope: () => true },
    selfPc: () => 'pc_2',
    zone: () => 'Europe/Berlin',
    needsReconnect: vi.fn(),
  });
  laptop.start();
  await laptop.reconcile(there, window);
  laptop.changed(services.calendar.move(event.id, startAt + hourMs, startAt + 2 * hourMs, 0, 'human'));
  await writer.reconcile(source, window);
  expect(calendars.size).toBe(1);
  await shows('Bank');
});

test('what was planned on another PC while this one was off stays there until it is removed', async () => {
  const { services, source, writer, calendars, shows } = await connected({ pcDeviceId: 'pc_1' });
  services.pcs.isOwnPc = (id) => id === 'pc_2';
  await writer.reconcile(source, window);
  const [events] = calendars.values();
  for (const [eventId, pcId] of [
    ['cal_dentist', 'pc_2'],
    ['cal_lost', 'pc_sold'],
  ] as const)
    events?.set(eventId, { summary: eventId, extendedProperties: { private: { eventId, pcId } } });
  await writer.reconcile(source, window);
  await shows('cal_dentist');

  new SyncUnits(services.db).put('calendar_events', 'cal_dentist', { v: '1.2.5', at: 5, gone: true, h: '' });
  await writer.reconcile(source, window);
  await shows();
});

test('a lost sign-in ends the copying; an account of another PC gets none', async () => {
  const { services, api, calls, needsReconnect } = await connected({ pcDeviceId: 'pc_1' });
  api.putEvent = () => Promise.reject(signInExpired('google'));
  await services.calendar.add({ text: 'Bank', kind: 'event', startAt }, 'human');
  await vi.waitFor(() => expect(needsReconnect).toHaveBeenCalledWith('cal_1'));
  expect(calls).toEqual(['create']);

  const other = await connected({ pcDeviceId: 'pc_2' });
  await other.services.calendar.add({ text: 'Bank', kind: 'event', startAt }, 'human');
  await other.writer.reconcile(other.source, window);
  expect(other.calls).toEqual([]);
});
