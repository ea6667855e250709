import { expect, test } from 'vitest';
import { crossesTo, type Receiver } from '../../../common/devices/crossings.ts';
import { humanId } from '../../../common/ids.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { registerCalendarAsk } from '../../calendar/peers/answer-calendar-ask.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';

test('what another PC is told when it asks for the calendar or the notes is what the list of crossings says', async () => {
  const { company, home, office, anns, ann } = await CompanyOfMembers.start();
  const from = company.clock.now();
  const span = { startAt: from + hourMs, endAt: from + 2 * hourMs };
  for (const { services } of [home, anns]) {
    registerCalendarAsk(services);
    await services.calendar.add({ text: 'Dentist', ...span, kind: 'event' }, humanId);
  }
  const chats = ['Launch', 'Salaries'].map((title) => {
    const people = title === 'Launch' ? [ann] : [];
    return home.services.chats.create({ title, agentIds: [], people, createdBy: humanId }).id;
  });
  await company.meet();

  const ask = (by: PlayedPc, at: PlayedPc, method: string, params: object) =>
    by.services.devices.call(at.id, method, params).then(JSON.stringify, () => '');
  const cases: [by: PlayedPc, at: PlayedPc, receiver: Receiver][] = [
    [office, home, 'ownPc'],
    [anns, home, 'colleaguesPc'],
    [home, anns, 'company'],
  ];
  for (const [by, at, receiver] of cases) {
    const days = await ask(by, at, 'calendar.ask', { op: 'list', from, to: from + 3 * hourMs });
    const extent = days.includes('Dentist') ? 'all' : days.includes(`${span.startAt}`) ? 'some' : undefined;
    expect(extent, `busy times to ${receiver}`).toBe(crossesTo('busyTimes', receiver));
  }
  const told = await Promise.all(chats.map((conversationId) => ask(anns, home, 'notes.get', { conversationId })));
  expect(told.map((notes) => notes !== '')).toEqual([true, false]);
  expect(crossesTo('notes', 'colleaguesPc')).toBe('some');
});
