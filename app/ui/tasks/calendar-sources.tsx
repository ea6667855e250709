import { toldApart } from '../../../common/named.ts';
import type { CalendarSourceView } from '../../../common/records/calendar-source.ts';
import { Switch } from '../controls/choices/switch.tsx';
import { useList } from '../controls/hooks/use-list.ts';
import { ListHeading, ListRow } from '../controls/layout/list-row.tsx';
import type { MenuSection } from '../controls/menus/menu-sections.ts';
import { sectionOf } from '../controls/menus/menu-sections.ts';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { setSourceVisible } from '../data/calendar/set-source-visible.ts';
import { sourceKind } from '../data/calendar/source-kind.ts';
import { calendarSourceList } from '../data/lists.ts';
import { canCall } from '../foundation/link/session.ts';
import { askManager, connectCalendarPrompt, reconnectCalendarPrompt } from './ask-manager.ts';
import { shownSources } from './calendar/shown-appointments.ts';

const statusTexts = { ok: '', error: 'Sync failed', reconnect: 'Needs a new sign-in', syncing: 'Syncing…' };

const connectCalendar = () => askManager(connectCalendarPrompt);

export function CalendarSources() {
  useList(calendarSourceList);
  const sources = shownSources.value;
  const names = toldApart(sources, ({ label }) => label, [sourceKind]);
  return (
    <section {...useContextMenu(() => sourceMenu())}>
      {sources.length > 0 && <ListHeading>Calendars</ListHeading>}
      {sources.map((source, index) => (
        <CalendarSourceItem key={source.id} source={source} name={names[index] ?? source.label} />
      ))}
      <ListRow icon="plus" label="Connect a calendar…" onClick={connectCalendar} />
    </section>
  );
}

function CalendarSourceItem({ source, name }: { source: CalendarSourceView; name: string }) {
  const { status, color, visible } = source;
  return (
    <div class="calendar-source" {...useContextMenu(() => sourceMenu(source))}>
      <i class="quest-dot" style={{ '--color': color || 'var(--c6)' }} />
      <span class="grow">
        <span class="ellipsis">{name}</span>
        {statusTexts[status] && <small class="ellipsis">{statusTexts[status]}</small>}
      </span>
      <Switch
        label={`Show ${name}`}
        checked={visible}
        disabled={!canCall('calendar.updateSource')}
        onChange={(shown) => setSourceVisible(source, shown)}
      />
    </div>
  );
}

function sourceMenu(source?: CalendarSourceView): MenuSection[] {
  const broken = source && (source.status === 'reconnect' || source.status === 'error');
  return [
    sectionOf([
      broken && { label: 'Reconnect…', onSelect: () => askManager(reconnectCalendarPrompt(source)) },
      { label: 'Connect a calendar…', onSelect: connectCalendar },
    ]),
  ];
}
