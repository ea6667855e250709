import { calendarKindFacts } from '../../../common/connectors/calendar-kinds.ts';
import { isPersonId } from '../../../common/ids.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import type { ConnectionWatch } from '../../connectors/stopped/connection-watch.ts';
import { personTodo } from '../../connectors/stopped/connection-watch.ts';
import type { Services } from '../../services.ts';
import { CalendarSourceRepo } from './calendar-source-repo.ts';

const states = { ok: 'works', error: 'away', reconnect: 'stopped' } as const;

export function watchCalendars({
  calendarSources,
  bus,
  db,
  kv,
}: Pick<Services, 'calendarSources' | 'bus' | 'db' | 'kv'>): ConnectionWatch {
  const sources = new CalendarSourceRepo(db, kv);
  return {
    follow: (changed) => bus.on('calendar.sources', changed),
    tryAgain: (id) => calendarSources.sync(id, 'daily'),
    list: () =>
      sources.list().map((source) => {
        const { id, kind, label, status } = source;
        const name = calendarSources.nameOf(id) ?? label;
        return { kind, id, name, state: states[status], work: () => workOf(source, name) };
      }),
  };
}

const place = '[Settings › Calendar](#/settings/calendar)';
/** For one that fails day after day, by what the person has to connect it with. */
const remedies = {
  'sign-in': `If that goes on, remove it in ${place}, and connect it anew.`,
  password: `If its password is another one now, press "Change password" in ${place}.`,
  link: `If its link is another one now, remove it in ${place}, and add it with the new one.`,
};

function workOf({ kind, status, error, ownerId }: CalendarSource, name: string) {
  const remedy = status === 'reconnect' ? `Press "Connect again" in ${place}.` : remedies[calendarKindFacts(kind).by];
  const title = `Connect the calendar ${name} again`;
  const todo = personTodo({ title, why: error, remedy: `What it shows may be old. ${remedy}` });
  return isPersonId(ownerId) ? { ...todo, assigneeId: ownerId } : todo;
}
