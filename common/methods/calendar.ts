import { is } from '../fields/is.ts';
import { type Params, readString, rejectParam } from '../fields/params.ts';
import { isPersonId, ownerEntryId } from '../ids.ts';
import { type CalendarEntry, type EntryKind, entryKinds } from '../records/calendar-entry.ts';
import type { CalendarList, SharedCalendar } from '../records/calendar-list.ts';
import type { CalendarSignIn, CalendarSourceView } from '../records/calendar-source.ts';
import type { Task } from '../records/task.ts';
import { tryParseUrl, withScheme } from '../web-hosts.ts';
import { maxCalendarName } from '../written-limits.ts';
import { instantField } from './instant-field.ts';
import { method, reading, repeatable } from './method.ts';

const time = instantField;
const label = optionalText(maxCalendarName);

/** A text that, trimmed, has to match; an empty one counts as absent. */
function optionalText(max: number, pattern = /^/, expected = '') {
  return is
    .field({ type: 'string' }, (params, key) => {
      const text = readString(params, key, { max, allowEmpty: true }).trim();
      if (text && !pattern.test(text)) rejectParam(key, expected);
      return text || undefined;
    })
    .maybe();
}

function readAddress(params: Params, key: string, max: number, schemes: RegExp, expected: string): string {
  const text = withScheme(readString(params, key, { max }).trim());
  const url = tryParseUrl(text);
  return url && schemes.test(url.protocol) && !url.username && !url.password ? text : rejectParam(key, expected);
}

const personOrOwner = is.field({ type: 'string', maxLength: 128 }, (params, key) => {
  const id = params[key];
  return typeof id === 'string' && (id === ownerEntryId || isPersonId(id))
    ? id
    : rejectParam(key, "a person's id (per_…)");
});

const icsUrl = is.field({ type: 'string' }, (params, key) =>
  readAddress(params, key, 2000, /^(https?|webcals?):$/, 'an ICS address (https://… or webcal://…)'),
);

const serverUrl = is
  .field({ type: 'string' }, (params, key) =>
    params[key] === '' ? undefined : readAddress(params, key, 500, /^https:$/, 'the server address (https://…)'),
  )
  .maybe();

const accountAddress = is.field({ type: 'string' }, (params, key) => {
  const address = readString(params, key, { max: 254 }).trim();
  return address.length < 3 ? rejectParam(key, 'an e-mail address or login name (at least 3 characters)') : address;
});

const color = is
  .field({ type: 'string' }, (params, key) => {
    const value = params[key];
    return typeof value === 'string' && /^[#\w-]{0,32}$/.test(value)
      ? value
      : rejectParam(key, 'a colour name or #hex value');
  })
  .maybe();

export const calendarMethods = {
  'calendar.list': reading<CalendarList>().takesOnly(
    "Lists the person's appointments and to-dos with a time; with agentId, that agent's.",
    { from: time, to: time, agentId: is.agentId.maybe() },
  ),
  'calendar.add': method<{ event: CalendarEntry; task?: Task }>().takesOnly(
    'Puts a to-do, or with kind "event" an appointment, into the calendar.',
    {
      text: is.words(2000),
      startAt: time,
      endAt: time.maybe(),
      kind: is.oneOf(['auto', ...(Object.keys(entryKinds) as EntryKind[])]).maybe(),
      clientId: is.text(100).maybe(),
    },
  ),
  'calendar.move': repeatable<CalendarEntry>().takesOnly('Gives an entry another time, while it is at that revision.', {
    id: is.id,
    startAt: time,
    endAt: time,
    rev: is.integer(0),
  }),
  'calendar.remove': repeatable().takesOnly('Removes an appointment; a to-do stays and loses its time.', { id: is.id }),
  'calendar.person': reading<SharedCalendar>().takesOnly(
    "Lists a colleague's calendar, from their own PC if need be.",
    {
      id: personOrOwner,
      from: time,
      to: time,
    },
  ),

  'calendar.sources': reading<CalendarSourceView[]>().takesOnly('Lists the connected calendars.'),
  'calendar.addIcs': method<CalendarSourceView>().takesOnly('Connects a calendar by its ICS link, to read only.', {
    url: icsUrl,
    label,
    room: is.text(80).maybe(),
  }),
  'calendar.updateSource': repeatable<CalendarSourceView>().takesOnly(
    'Renames, shows, hides or colours a connected calendar. An empty colour clears it.',
    {
      id: is.id,
      label,
      visible: is.boolean.maybe(),
      color,
      takesNew: is.text(40).maybe().about("Which of the account's calendars new appointments go to."),
    },
  ),
  'calendar.setPassword': repeatable<CalendarSourceView>().takesOnly(
    'Gives a connected CalDAV account its new app password.',
    {
      id: is.id,
      password: is.text(500),
    },
  ),
  'calendar.removeSource': repeatable().takesOnly('Disconnects a calendar.', { id: is.id }),
  'calendar.sync': repeatable<CalendarSourceView[]>().takesOnly('Reads one connected calendar now, or all of them.', {
    id: is.id.maybe(),
  }),
  'calendar.google': reading<CalendarSignIn>().takesOnly('Tells where the sign-in at Google stands.'),
  'calendar.connectGoogle': repeatable<{ authUrl: string }>().takesOnly('Opens the sign-in at Google.', {
    clientId: optionalText(200, /^[\w.-]+$/, 'a Google OAuth client id'),
  }),
  'calendar.microsoft': reading<CalendarSignIn>().takesOnly('Tells where the sign-in at Microsoft stands.'),
  'calendar.connectMicrosoft': repeatable<{ authUrl: string }>().takesOnly('Opens the sign-in at Microsoft.', {
    clientId: optionalText(80, /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i, 'a Microsoft app (client) id, a GUID'),
  }),
  'calendar.addCaldav': repeatable<CalendarSourceView>().takesOnly('Connects a CalDAV account with its app password.', {
    address: accountAddress,
    password: is.text(500),
    server: serverUrl,
    user: optionalText(254),
    label,
  }),
};
