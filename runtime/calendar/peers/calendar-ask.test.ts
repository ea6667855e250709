import { expect, test, vi } from 'vitest';
import { asObject } from '../../../common/json.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import type { StandIns } from '../../../tests/support/test-services.ts';
import { addLinkedPc } from '../linked-pc.test-support.ts';
import { calendarWho } from '../who/calendar-who.ts';
import { targetCalendar } from '../who/target-calendar.ts';
import { answerCalendarAsk } from './answer-calendar-ask.ts';

const startAt = Date.parse('2026-03-03T10:00:00+01:00');
const endAt = startAt + hourMs;
const window = { from: startAt - hourMs, to: endAt + 8 * hourMs };

test('a linked PC learns what its place in the company allows, and books only free time', async () => {
  const { services, ann } = await danasCompany();
  addLinkedPc(services.db, 'dev_own00001');
  addLinkedPc(services.db, 'dev_ann00001', { personId: ann });
  await services.calendar.add({ text: 'Bank', kind: 'event', startAt }, 'human');
  const { event } = await services.calendar.add({ text: 'Surgery', startAt: startAt + 2 * hourMs }, 'human');
  services.tasks.update(event.id, { private: true }, 'human');
  const home = services.agents.spaces.forKind('private');
  const work = {
    title: 'Test results',
    assigneeId: services.agents.create({ name: 'Ada', spaceId: home?.id, createdBy: 'human' }).id,
  };
  const { id } = services.tasks.create({ ...work, createdBy: 'human' });
  services.clock.time = startAt + 4 * hourMs;
  services.tasks.finish(id, { status: 'done', summary: 'Read.' }, 'human');
  const ask = (device: string, request: unknown) => answerCalendarAsk(services, request, device);

  const busy = await ask('dev_ann00001', { op: 'list', ...window });
  expect(busy).toMatchObject({ tz: 'Europe/Berlin', bufferMin: 10, busy: [{ startAt, endAt }, {}], fixed: [{}, {}] });
  expect(JSON.stringify(busy)).not.toMatch(/Bank|Surgery|Test|entries/);
  const { entries } = (await ask('dev_own00001', { op: 'list', ...window })) as { entries: object[] };
  expect(entries).toMatchObject([
    { title: 'Bank', kind: 'event' },
    { title: 'Busy', kind: 'to-do' },
    { title: 'Busy', kind: 'to-do' },
  ]);
  const carl = services.people.save({ name: 'Carl', role: 'ceo' }).id;
  const user = services.numbers.userOf(carl)?.n;
  addLinkedPc(services.db, 'dev_carls001', { user, pairedAt: services.clock.now() + 1 });
  const told = await ask('dev_carls001', { op: 'list', ...window });
  expect(told).toMatchObject({ entries: [{ title: 'Busy', startAt }, {}, {}] });

  const booking = { op: 'add', title: 'Review\nnow', startAt: endAt, endAt: endAt + 1 };
  expect(await ask('dev_ann00001', booking)).toMatchObject({ busy: [{ startAt: endAt }], event: { startAt: endAt } });
  const added = services.calendar.list('human', endAt, endAt + 1).events[0];
  expect(added).toMatchObject({ title: 'Review', notes: 'Review\nBooked from dev_ann00001', setBy: 'agent' });
  await expect(ask('dev_ann00001', { ...booking, startAt })).rejects.toThrow('That time is taken by an appointment');
});

test('what only another PC of the person reads is taken time too, for agents and for colleagues', async () => {
  const there = { startAt: endAt, endAt: endAt + 2 * hourMs };
  const asked: unknown[] = [];
  let isOnline = true;
  const devices: StandIns['devices'] = {
    isOnline: () => isOnline,
    call: async (pc, _, request) => {
      asked.push(pc);
      const entries = asObject(request).op === 'list' && { entries: [{ title: 'Board', kind: 'event', ...there }] };
      return { tz: 'UTC', busy: [there], fixed: [there], connects: true, ...entries };
    },
  };
  const { services, ann } = await danasCompany({ devices });
  addLinkedPc(services.db, 'dev_own00001');
  addLinkedPc(services.db, 'dev_ann00001', { personId: ann });
  const carl = services.people.save({ name: 'Carl', role: 'ceo' }).id;
  services.clock.advance(1000);
  addLinkedPc(services.db, 'dev_carls001', {
    user: services.numbers.userOf(carl)?.n,
    pairedAt: services.clock.now(),
  });
  const ask = (device: string) => answerCalendarAsk(services, { op: 'busy', ...window }, device);
  expect(await ask('dev_ann00001')).toMatchObject({ busy: [there], fixed: [there] });
  expect(await ask('dev_own00001')).toMatchObject({ busy: [] });
  expect(asked).toEqual(['dev_own00001']);
  const listed = await answerCalendarAsk(services, { op: 'list', ...window }, 'dev_carls001');
  expect(listed).toMatchObject({ entries: [{ title: 'Busy', ...there }] });

  const dana = calendarWho(services, 'human', () => 'Dana');
  expect(await targetCalendar(services, dana, window)).toMatchObject({ busy: [there] });
  // Hours that it had taken must not look free while it is off.
  isOnline = false;
  const unread = ["Calendars on dev_own00001, which can't be reached"];
  expect(await targetCalendar(services, dana, window)).toMatchObject({ busy: [], unread });
});

test('a PC that was not used for days reads its connected calendars before it answers', async () => {
  const { services } = await danasCompany();
  addLinkedPc(services.db, 'dev_own00001');
  const reads = vi.spyOn(services.calendarSources, 'freshen').mockImplementation(async () => {
    await services.calendar.add({ text: 'Board', kind: 'event', startAt }, 'human');
  });
  expect(await answerCalendarAsk(services, { op: 'busy', ...window }, 'dev_own00001')).toMatchObject({
    busy: [{ startAt }],
  });
  expect(reads).toHaveBeenCalledOnce();
});

test.each([
  ['dev_none0001', {}, 'Calendar requests come only from linked PCs.'],
  ['dev_gone0001', {}, 'Calendar requests come only from linked PCs.'],
  ['dev_own00001', null, 'Unknown calendar request.'],
  ['dev_own00001', { op: 'busy', from: 2, to: 1 }, 'Give from and to (at most 31 days).'],
  ['dev_own00001', { op: 'add', title: ' ', startAt, endAt }, 'An appointment needs a title'],
  ['dev_own00001', { op: 'add', title: 'x', startAt, endAt: startAt + 400 * hourMs }, 'An appointment needs a title'],
])('%s asking %j is refused', async (device, request, refusal) => {
  const { services } = await danasCompany();
  addLinkedPc(services.db, 'dev_own00001');
  addLinkedPc(services.db, 'dev_gone0001', { status: 'revoked' });
  await expect(answerCalendarAsk(services, request, device)).rejects.toThrow(refusal);
});
