import { expect, test, vi } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import type { CalendarSources } from '../../calendar/calendar-sources.ts';

const startAt = Date.parse('2026-03-03T10:00:00+01:00');
const endAt = startAt + hourMs;
const guid = '01234567-89ab-cdef-0123-456789abcdef';

async function open() {
  const given = vi.fn();
  const sources: Partial<Record<keyof CalendarSources, unknown>> = {
    freshen: async () => {},
    unread: () => [],
    list: (ownerId: string) => [{ id: `cal_${ownerId}` }],
    listWithRooms: () => [{ id: 'cal_human' }, { id: 'cal_room' }],
    addIcs: given,
    addCaldav: given,
    update: given,
    remove: given,
    signIns: { microsoft: { connect: given } },
  };
  const company = await danasCompany({ calendarSources: sources as unknown as CalendarSources });
  const { services } = company;
  const call = <Name extends string>(method: Name, params?: object, scope?: CallerScope) =>
    callMethod(services, `calendar.${method}`, params, scope);
  return { ...company, call, given, pia: addColleague(services, { name: 'Pia' }) };
}

test('the person’s calendar is changed by method, and an agent’s calls count as the agent’s', async () => {
  const { services, call, mara } = await open();
  const { event } = await call('add', { text: 'Bank', startAt, kind: 'event', endAt: null });
  expect(await call('move', { id: event.id, startAt: endAt, endAt: endAt + 1, rev: event.rev })).toMatchObject({
    rev: 1,
  });
  expect((await call('list', { from: startAt, to: startAt + 62 * dayMs })).events).toMatchObject([{ startAt: endAt }]);

  const { id: secretId } = await services.secrets.save({ label: 'Door', kind: 'password', value: 'sesame-4711' });
  const own = { text: 'Code sesame-4711', startAt, kind: 'event' };
  const { event: planned } = await call('add', own, callers.agent(mara));
  expect(planned).toMatchObject({ title: `Code secret://${secretId}`, setBy: 'agent', createdBy: mara });
  await expect(call('add', { ...own, startAt: endAt }, callers.agent(mara))).rejects.toThrow('That time is taken');
  await call('remove', { id: event.id });
  expect((await call('list', { from: endAt, to: endAt + 1 })).events).toEqual([]);
});

test('at their PC, a partner’s time is taken by their own to-dos, and not by the owner’s', async () => {
  const { services, call, pia } = await open();
  services.people.save({ id: pia.id, role: 'ceo' });
  vi.spyOn(services.pcs, 'person').mockReturnValue(pia.id);
  const { event } = await call('add', { text: 'Fetch the keys', startAt });
  await services.calendar.add({ text: 'Bank', startAt: endAt }, 'human');
  const taken = (ownerId: string) => services.calendar.busy(ownerId, startAt, startAt + dayMs);
  expect(event.ownerId).toBe('human');
  expect([taken('human'), taken('owner')]).toMatchObject([[{ startAt }], [{ startAt: endAt }]]);
});

test('a colleague’s calendar is shown, or why it cannot be; "Only me" work in it is busy time', async () => {
  const { services, call, pia } = await open();
  const window = { from: startAt, to: startAt + dayMs };
  const note = 'No calendar of Pia is reachable from this PC – their own PC is not linked here.';
  expect(await call('person', { id: pia.id, ...window })).toEqual({ reachable: false, note, entries: [] });
  await services.calendar.add({ text: 'Dentist', startAt, kind: 'event' }, pia.id);
  const { event } = await services.calendar.add({ text: 'Divorce papers', startAt: endAt }, pia.id);
  services.tasks.update(event.id, { private: true }, pia.id);
  expect(await call('person', { id: pia.id, ...window })).toEqual({
    reachable: true,
    tz: 'Europe/Berlin',
    entries: [
      { title: 'Dentist', kind: 'event', startAt, endAt },
      { title: 'Busy', kind: 'to-do', startAt: endAt, endAt: endAt + hourMs / 2 },
    ],
  });
});

test('a colleague sees and changes connected calendars of their own alone', async () => {
  const { call, given, pia } = await open();
  expect(await call('sources')).toHaveLength(2);
  expect(await call('sources', {}, pia.scope)).toEqual([{ id: `cal_${pia.id}` }]);
  const url = 'webcal://example.org/a.ics';
  await call('addIcs', { url, label: ' ' }, pia.scope);
  await call('removeSource', { id: `cal_${pia.id}` }, pia.scope);
  expect(given.mock.calls).toEqual([[{ url }, pia.id], [`cal_${pia.id}`]]);
  await expect(call('removeSource', { id: 'cal_human' }, pia.scope)).rejects.toThrow('Calendar not found.');
  await expect(call('addIcs', { url, room: 'Lab' }, pia.scope)).rejects.toThrow('expected one of url, label');
  for (const method of ['list', 'add', 'move', 'remove', 'person', 'sync', 'updateSource', 'addCaldav']) {
    await expect(call(method, {}, pia.scope)).rejects.toThrow('not allowed');
  }
});

test.each<[string, object, unknown[]]>([
  [
    'addIcs',
    { url: ' webcals://a.org/x ', room: 'Meeting Room 2' },
    [{ url: 'webcals://a.org/x', label: 'Meeting Room 2', room: 'room:meeting-room-2' }, 'human'],
  ],
  ['addIcs', { url: 'https://a.org', room: 'room:lab' }, [{ url: 'https://a.org', room: 'room:lab' }, 'human']],
  ['connectMicrosoft', { clientId: ` ${guid} ` }, [guid]],
  ['connectMicrosoft', { clientId: '' }, [undefined]],
  ['updateSource', { id: 'c', color: '', visible: false }, ['c', { color: '', visible: false }]],
  [
    'addCaldav',
    { address: ' d@a.org ', password: 'p', server: '', user: null },
    [{ address: 'd@a.org', password: 'p' }, 'human'],
  ],
])('%s reads %j', async (method, params, expected) => {
  const { call, given } = await open();
  await call(method, params);
  expect(given.mock.calls).toEqual([expected]);
});

test.each<[string, object, string]>([
  ['list', { from: 5, to: 5 }, 'a time after from (at most 62 days later)'],
  ['list', { from: startAt, to: startAt + 62 * dayMs + 1 }, 'a time after from (at most 62 days later)'],
  ['add', { text: 'x', startAt, endAt: startAt }, 'a time after startAt (at most 14 days later)'],
  ['move', { id: 'x', startAt, endAt: startAt + 15 * dayMs, rev: 0 }, 'a time after startAt'],
  ['person', { id: 'human', from: 0, to: 1 }, "a person's id (per_…)"],
  ['addIcs', { url: 'https://user:pw@a.org' }, 'an ICS address (https://… or webcal://…)'],
  ['addIcs', { url: 'file:///etc/passwd' }, 'an ICS address'],
  ['addIcs', { url: 'https://a.org', room: '!' }, 'a room name with letters or digits'],
  ['updateSource', { id: 'c', color: 'red;x' }, 'a colour name or #hex value'],
  ['connectGoogle', { clientId: 'a b' }, 'a Google OAuth client id'],
  ['connectMicrosoft', { clientId: 'mine' }, 'a Microsoft app (client) id, a GUID'],
  ['addCaldav', { address: 'd@a.org', password: 'p', server: 'http://a.org' }, 'the server address (https://…)'],
])('%s refuses %j', async (method, params, expected) => {
  const { call, given } = await open();
  await expect(call(method, params)).rejects.toThrow(expected);
  expect(given).not.toHaveBeenCalled();
});
