import { expect, test } from 'vitest';
import { hourMs, minuteMs } from '../../common/time/durations.ts';
import { insertRows } from '../../tests/support/insert-rows.ts';
import { danasCompany } from '../../tests/support/test-company.ts';
import { CalendarService } from './calendar-service.ts';

const startAt = Date.parse('2026-03-03T10:00:00+01:00');
const midnight = Date.parse('2026-03-03T00:00:00+01:00');
const meeting = { text: 'Bank\nBring the contract', startAt, kind: 'event' } as const;

async function open() {
  const company = await danasCompany();
  const { calendar } = company.services;
  const titles = (ownerId = 'human') => {
    const { events, tasks } = calendar.list(ownerId, midnight, midnight + 24 * hourMs);
    return events.map(({ id, title }) => title ?? tasks.find((task) => task.id === id)?.title);
  };
  return { ...company, calendar, titles };
}

test('an appointment is made once for each request, moved under its revision, and removed', async () => {
  const { services, calendar, heard } = await open();
  const [upserted, removed, local] = [heard('calendar.upserted'), heard('calendar.removed'), [] as unknown[]];
  calendar.onLocalChange((change) => local.push('removed' in change ? change.removed : change.startAt));

  const { event } = await calendar.add({ ...meeting, clientId: 'c' }, 'human');
  expect(event).toMatchObject({ title: 'Bank', notes: meeting.text, endAt: startAt + hourMs, setBy: 'person' });
  const afterCrash = new CalendarService(services);
  for (const service of [calendar, afterCrash]) {
    expect((await service.add({ ...meeting, clientId: 'c' }, 'human')).event).toEqual(event);
  }
  expect((await calendar.add({ ...meeting, clientId: 'c' }, 'per_ann00000')).event.ownerId).toBe('per_ann00000');

  const later = startAt + hourMs;
  expect(() => calendar.move(event.id, later, later, 0, 'human')).toThrow('An entry ends after it starts.');
  expect(calendar.move(event.id, later, later + hourMs, 0, 'human')).toMatchObject({ startAt: later, rev: 1 });
  expect(() => calendar.move(event.id, startAt, later, 0, 'human')).toThrow('This entry changed meanwhile.');
  calendar.remove(event.id, 'human');
  expect(() => calendar.remove(event.id, 'human')).toThrow('Calendar entry not found.');
  expect([upserted.length, removed, local]).toEqual([
    3,
    [{ id: event.id, ownerId: 'human' }],
    [startAt, startAt, later, event.id],
  ]);
});

test('an agent plans over nothing that a person placed', async () => {
  const { calendar, services, mara } = await open();
  await calendar.add({ ...meeting, endAt: startAt + hourMs }, 'human');
  await calendar.add({ text: 'Call Ann', startAt: startAt + 3 * hourMs, endAt: startAt + 4 * hourMs }, 'human');
  const todo = { assigneeKind: 'human', createdBy: mara, minutes: 60 } as const;
  services.tasks.create({ ...todo, title: 'Movable', at: startAt + 5 * hourMs });
  const whole = { ...todo, createdBy: 'human', minutes: undefined };
  services.tasks.create({ ...whole, title: 'All day', at: midnight });
  const plan = (hour: number, by = mara) => calendar.add({ ...meeting, startAt: startAt + hour * hourMs }, by);

  await expect(plan(0.99)).rejects.toThrow('That time is taken by an appointment in the calendar.');
  await expect(plan(3.5)).rejects.toThrow('That time is taken by a to-do the person placed.');
  await expect(plan(1)).resolves.toMatchObject({ event: { setBy: 'agent', ownerId: 'human' } });
  await expect(plan(5)).resolves.toBeDefined();
  await expect(plan(0, 'human')).resolves.toBeDefined();
  await expect(calendar.add({ text: 'To-do', startAt }, mara)).rejects.toThrow('through its task tools');
});

test('a to-do is an entry while it has a time', async () => {
  const { calendar, services, heard, titles } = await open();
  const { event, task } = await calendar.add({ text: 'Tax return', startAt: midnight }, 'human');
  expect(event).toMatchObject({ kind: 'todo', allDay: true, id: task?.id });
  const next = midnight + 24 * hourMs;
  expect(calendar.move(event.id, next, next + 24 * hourMs, event.rev, 'human').allDay).toBe(true);
  const { rev } = services.tasks.require(event.id);
  expect(() => calendar.move(event.id, startAt, startAt + hourMs, rev - 1, 'human')).toThrow('changed meanwhile');
  calendar.move(event.id, startAt, startAt + 90 * minuteMs, rev, 'human');
  expect([services.tasks.require(event.id).minutes, titles()]).toEqual([90, ['Tax return']]);

  const removed = heard('calendar.removed');
  calendar.remove(event.id, 'human');
  services.tasks.update(event.id, { title: 'Taxes' }, 'human');
  expect([services.tasks.require(event.id).at, titles()]).toEqual([undefined, []]);
  expect(removed).toEqual([{ id: event.id, ownerId: 'human', taskId: event.id }]);
});

test('the owner’s list shows agents’ done work and their runs, which take none of the owner’s time', async () => {
  const { calendar, services, ben, zone, titles } = await open();
  services.clock.time = startAt;
  const todo = { title: 'Flyers', kind: 'todo', minutes: 480 } as const;
  const { id } = services.tasks.create({ ...todo, assigneeKind: 'agent', assigneeId: ben, createdBy: 'human' });
  services.tasks.finish(id, { status: 'done', summary: 'Printed.' }, ben);
  services.scheduler.create({
    ownerId: ben,
    kind: 'reminder',
    title: 'Stock',
    spec: { times: ['08:00', '18:00'], tz: zone },
  });
  expect([titles(), titles('per_ann00000')]).toEqual([['Flyers'], []]);
  expect(calendar.busy('human', midnight, midnight + 24 * hourMs)).toEqual([]);

  const { agentRuns } = calendar.list('human', midnight, midnight + 48 * hourMs);
  expect(agentRuns.map(({ agentId, at }) => [agentId, (at - midnight) / hourMs])).toEqual([
    [ben, 18],
    [ben, 32],
    [ben, 42],
  ]);
});

test('an entry of a connected calendar stays as it is, and one not read for a day is named', async () => {
  const { calendar, services } = await open();
  const mirrored = { id: 'cev_1', owner_id: 'human', kind: 'event', start_at: startAt, end_at: startAt + 1 };
  insertRows(services.db, 'calendar_events', { ...mirrored, source_id: 'cal_1', read_only: 1, set_by: 'sync' });
  insertRows(services.db, 'calendar_sources', { id: 'cal_1', owner_id: 'human', last_sync_at: 1 });
  expect(() => calendar.remove('cev_1', 'human')).toThrow('connected calendar that is read-only');
  expect(calendar.list('human', startAt, startAt + 1)).toMatchObject({
    events: [{ id: 'cev_1' }],
    staleSources: ['cal_1'],
  });
});
