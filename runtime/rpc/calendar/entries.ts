import { humanId } from '../../../common/ids.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import type { Handler } from '../registrar.ts';
import { checkEndAt, checkWindow } from './times.ts';

const maxListDays = 62;

export const listCalendar: Handler<'calendar.list'> = ({ from, to, agentId }, { services }) => {
  checkWindow({ from, to }, maxListDays);
  return services.calendar.list(humanId, from, to, agentId);
};

export const addEntry: Handler<'calendar.add'> = ({ startAt, text, endAt, kind, clientId }, { services, scope }) => {
  if (endAt !== undefined) checkEndAt(startAt, endAt);
  return services.calendar.add({ text, startAt, endAt, kind, clientId }, callingAgentId(scope) ?? humanId);
};

export const moveEntry: Handler<'calendar.move'> = ({ id, startAt, endAt, rev }, { services, scope }) => {
  checkEndAt(startAt, endAt);
  return services.calendar.move(id, startAt, endAt, rev, callingAgentId(scope) ?? humanId);
};

export const removeEntry: Handler<'calendar.remove'> = ({ id }, { services, scope }) => {
  services.calendar.remove(id, callingAgentId(scope) ?? humanId);
  return { ok: true };
};
