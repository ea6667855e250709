import { calendarWho } from '../../calendar/who/calendar-who.ts';
import { listTargetCalendar } from '../../calendar/who/target-calendar.ts';
import type { Handler } from '../registrar.ts';
import { checkWindow } from './times.ts';

const maxDays = 14;

export const getPersonCalendar: Handler<'calendar.person'> = ({ id, from, to }, { services, signal }) => {
  checkWindow({ from, to }, maxDays);
  const target = calendarWho(services, id, (personId) => services.people.nameOf(personId) ?? personId);
  return listTargetCalendar(services, target, { from, to, signal });
};
