import { calendarMethods } from '../../../common/methods/calendar.ts';
import { registrar } from '../registrar.ts';
import { addEntry, getPersonCalendar, listCalendar, moveEntry, removeEntry } from './entries.ts';
import { addCaldav, addIcs, listSources, removeSource, setPassword, syncSources, updateSource } from './sources.ts';

export const registerCalendarRpc = registrar(calendarMethods, {
  'calendar.list': { agent: 'open', run: listCalendar },
  'calendar.add': { agent: 'open', words: ['text'], run: addEntry },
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
