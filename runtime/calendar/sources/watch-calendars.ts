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
  pcs,
}: Pick<Services, 'calendarSources' | 'bus' | 'db' | 'kv' | 'pcs'>): ConnectionWatch {
  const sources = new CalendarSourceRepo(db, kv);
  return {
    follow: (changed) => bus.on('calendar.sources', changed),
    tryAgain: (id) => calendarSources.sync(id, 'daily'),
    list: () =>
      sources.list().map((source) => ({
        kind: source.kind,
        id: source.id,
        name: source.label,
        state: states[source.status],
        work: () => workOf(source, pcs.own().length > 0 ? ` on ${pcs.nameOf()}` : ''),
      })),
  };
}

/** Each PC has connections of its own. */
function workOf({ label, error, ownerId }: CalendarSource, place: string) {
  const remedy = `What it shows may be old. Connect it again${place} in [Settings › Calendar](#/settings/calendar).`;
  const todo = personTodo({ title: `Connect the calendar ${label} again`, why: error, remedy });
  return isPersonId(ownerId) ? { ...todo, assigneeId: ownerId } : todo;
}
