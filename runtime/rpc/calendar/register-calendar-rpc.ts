import { throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { calendarMethods } from '../../../common/methods/calendar.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { calendarWho, isRoomId, roomIdOf } from '../../calendar/who/calendar-who.ts';
import { listTargetCalendar } from '../../calendar/who/target-calendar.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';
import { colleagueCallerOf, personOfCall, signerOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const maxListDays = 62;

const listCalendar: Handler<'calendar.list'> = ({ from, to, agentId }, { services }) => {
  checkWindow({ from, to }, maxListDays);
  return services.calendar.list(humanId, from, to, agentId);
};

const addEntry: Handler<'calendar.add'> = (params, context) => {
  const { startAt, endAt, kind } = params;
  if (endAt !== undefined) checkEndAt(startAt, endAt);
  // Each PC keeps the appointments of its own person. A to-do is the company's.
  const person = kind && kind !== 'auto' && kind !== 'todo' ? humanId : personOfCall(context);
  const by = callingAgentId(context.scope) ?? person;
  return context.services.calendar.add({ ...params }, by);
};

const moveEntry: Handler<'calendar.move'> = ({ id, startAt, endAt, rev }, context) => {
  checkEndAt(startAt, endAt);
  const by = signerOfCall(context);
  return context.services.calendar.move(id, startAt, endAt, rev, by);
};

const removeEntry: Handler<'calendar.remove'> = ({ id }, context) => {
  context.services.calendar.remove(id, signerOfCall(context));
  return { ok: true };
};

const maxDays = 14;

const getPersonCalendar: Handler<'calendar.person'> = ({ id, from, to }, { services, signal }) => {
  checkWindow({ from, to }, maxDays);
  const target = calendarWho(services, id, (personId) => services.people.nameOf(personId) ?? personId);
  return listTargetCalendar(services, target, { from, to, signal });
};

const maxEntryDays = 14;

const listSources: Handler<'calendar.sources'> = (_, context) => {
  const { calendarSources } = context.services;
  const colleague = colleagueCallerOf(context);
  return colleague ? calendarSources.list(colleague.id) : calendarSources.listWithRooms(humanId);
};

const addIcs: Handler<'calendar.addIcs'> = (params, context) => {
  const colleague = colleagueCallerOf(context);
  if (colleague) {
    rejectUnknownParams(sentOf(params), ['url', 'label']);
    refuseFlood(context.services, colleague.id, 'calendars');
  }
  const { url, label } = params;
  const name = params.room?.trim();
  const room = name === undefined ? undefined : roomIdOf(name);
  if (name !== undefined && !room) rejectParam('room', 'a room name with letters or digits ("Meeting room 2")');
  const named = name === undefined || isRoomId(name) ? undefined : name;
  return context.services.calendarSources.addIcs({ url, label: label ?? named, room }, colleague?.id ?? humanId);
};

const updateSource: Handler<'calendar.updateSource'> = ({ id, ...change }, { services }) =>
  services.calendarSources.update(id, change);

const setPassword: Handler<'calendar.setPassword'> = ({ id, password }, { services }) =>
  services.calendarSources.changePassword(id, password);

const removeSource: Handler<'calendar.removeSource'> = async ({ id }, context) => {
  const { calendarSources } = context.services;
  const colleague = colleagueCallerOf(context);
  if (colleague && !calendarSources.list(colleague.id).some((source) => source.id === id))
    throwNotFound('Calendar', { id });
  await calendarSources.remove(id);
  return { ok: true };
};

const syncSources: Handler<'calendar.sync'> = ({ id }, { services }) => services.calendarSources.sync(id);

const addCaldav: Handler<'calendar.addCaldav'> = (params, { services }) =>
  services.calendarSources.addCaldav({ ...params }, humanId);

export const registerCalendarRpc = registrar(calendarMethods, {
  'calendar.list': { agent: 'open', run: listCalendar },
  'calendar.add': { agent: 'open', run: addEntry },
  'calendar.move': { agent: 'open', run: moveEntry },
  'calendar.remove': { agent: 'person-secure', run: removeEntry },
  'calendar.person': { agent: 'open', secure: true, run: getPersonCalendar },

  'calendar.sources': { agent: 'open', colleague: 'member', run: listSources },
  'calendar.addIcs': { agent: 'accounts', secure: true, colleague: 'member', run: addIcs },
  'calendar.updateSource': { agent: 'accounts', secure: true, run: updateSource },
  'calendar.setPassword': { agent: 'accounts', secure: true, run: setPassword },
  'calendar.removeSource': { agent: 'accounts', secure: true, colleague: 'member', run: removeSource },
  'calendar.sync': { agent: 'open', secure: true, run: syncSources },
  'calendar.google': {
    agent: 'open',
    secure: true,
    run: (_, { services }) => services.calendarSources.signIns.google.status(),
  },
  'calendar.connectGoogle': {
    agent: 'accounts',
    secure: true,
    run: ({ clientId }, { services }) => services.calendarSources.signIns.google.connect(clientId),
  },
  'calendar.microsoft': {
    agent: 'open',
    secure: true,
    run: (_, { services }) => services.calendarSources.signIns.microsoft.status(),
  },
  'calendar.connectMicrosoft': {
    agent: 'accounts',
    secure: true,
    run: ({ clientId }, { services }) => services.calendarSources.signIns.microsoft.connect(clientId),
  },
  'calendar.addCaldav': { agent: 'accounts', secure: true, run: addCaldav },
});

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
