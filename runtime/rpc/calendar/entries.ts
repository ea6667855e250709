import { rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { calendarWho } from '../../calendar/who/calendar-who.ts';
import { listTargetCalendar } from '../../calendar/who/target-calendar.ts';
import { personOfCall } from '../callers/person-of-call.ts';
import type { Handler } from '../registrar.ts';

const maxListDays = 62;

export const listCalendar: Handler<'calendar.list'> = ({ from, to, agentId }, { services }) => {
  checkWindow({ from, to }, maxListDays);
  return services.calendar.list(humanId, from, to, agentId);
};

export const addEntry: Handler<'calendar.add'> = (params, context) => {
  const { startAt, endAt, kind } = params;
  if (endAt !== undefined) checkEndAt(startAt, endAt);
  // Each PC keeps the appointments of its own person. A to-do is the company's.
  const person = kind === 'todo' ? personOfCall(context) : humanId;
  const by = callingAgentId(context.scope) ?? person;
  return context.services.calendar.add({ ...params }, by);
};

export const moveEntry: Handler<'calendar.move'> = ({ id, startAt, endAt, rev }, { services, scope }) => {
  checkEndAt(startAt, endAt);
  return services.calendar.move(id, startAt, endAt, rev, callingAgentId(scope) ?? humanId);
};

export const removeEntry: Handler<'calendar.remove'> = ({ id }, { services, scope }) => {
  services.calendar.remove(id, callingAgentId(scope) ?? humanId);
  return { ok: true };
};

const maxDays = 14;

export const getPersonCalendar: Handler<'calendar.person'> = ({ id, from, to }, { services, signal }) => {
  checkWindow({ from, to }, maxDays);
  const target = calendarWho(services, id, (personId) => services.people.nameOf(personId) ?? personId);
  return listTargetCalendar(services, target, { from, to, signal });
};

const maxEntryDays = 14;

function checkEndAt(startAt: number, endAt: number): void {
  if (endAt <= startAt || endAt - startAt > maxEntryDays * dayMs) {
    rejectParam('endAt', `a time after startAt (at most ${maxEntryDays} days later)`);
  }
}

function checkWindow({ from, to }: { from: number; to: number }, maxDays: number): void {
  if (to <= from || to - from > maxDays * dayMs) {
    rejectParam('to', `a time after from (at most ${maxDays} days later)`);
  }
}
