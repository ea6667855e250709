import { throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { isRoomId, roomIdOf } from '../../calendar/who/calendar-who.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';
import { colleagueCallerOf } from '../callers/colleague-caller.ts';
import type { Handler } from '../registrar.ts';

export const listSources: Handler<'calendar.sources'> = (_, context) => {
  const { calendarSources } = context.services;
  const colleague = colleagueCallerOf(context);
  return colleague ? calendarSources.list(colleague.id) : calendarSources.listWithRooms(humanId);
};

export const addIcs: Handler<'calendar.addIcs'> = (params, context) => {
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

export const updateSource: Handler<'calendar.updateSource'> = ({ id, ...change }, { services }) =>
  services.calendarSources.update(id, change);

export const setPassword: Handler<'calendar.setPassword'> = ({ id, password }, { services }) =>
  services.calendarSources.changePassword(id, password);

export const removeSource: Handler<'calendar.removeSource'> = async ({ id }, context) => {
  const { calendarSources } = context.services;
  const colleague = colleagueCallerOf(context);
  if (colleague && !calendarSources.list(colleague.id).some((source) => source.id === id))
    throwNotFound('Calendar', { id });
  await calendarSources.remove(id);
  return { ok: true };
};

export const syncSources: Handler<'calendar.sync'> = ({ id }, { services }) => services.calendarSources.sync(id);

export const addCaldav: Handler<'calendar.addCaldav'> = (params, { services }) =>
  services.calendarSources.addCaldav({ ...params }, humanId);
