import type { CalendarSourceView } from '../../../../common/records/calendar-source.ts';
import { Switch } from '../../controls/choices/switch.tsx';
import { useList } from '../../controls/hooks/use-list.ts';
import { ListHeading, ListRow } from '../../controls/layout/list-row.tsx';
import { type MenuSection, sectionOf } from '../../controls/menus/menu-sections.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { setSourceVisible } from '../../data/calendar/set-source-visible.ts';
import { calendarSourceList } from '../../data/lists.ts';
import { canCall } from '../../foundation/link/session.ts';
import { askManager, connectCalendarPrompt, reconnectCalendarPrompt } from '../ask-manager.ts';
import { QuestDot } from '../quest-dot.tsx';
import { calendarColor, shownSources } from './shown-appointments.ts';
import './calendar-list.css';

const statusTexts = { ok: '', error: 'Sync failed', reconnect: 'Needs a new sign-in', syncing: 'Syncing…' };
const connectCalendar = () => askManager(connectCalendarPrompt);

/** The connected calendars beside the tasks, each with its colour, its state and whether it is shown. */
export function CalendarList() {
  useList(calendarSourceList);
  const sources = shownSources.value;
  return (
    <section {...useContextMenu(() => sourceMenu())}>
      {sources.length > 0 && <ListHeading>Calendars</ListHeading>}
      {sources.map((source) => (
        <CalendarSourceItem key={source.id} source={source} />
      ))}
      <ListRow icon="plus" label="Connect a calendar…" onClick={connectCalendar} />
    </section>
  );
}

function CalendarSourceItem({ source }: { source: CalendarSourceView }) {
  const { label, status, visible } = source;
  return (
    <div class="calendar-source" {...useContextMenu(() => sourceMenu(source))}>
      <QuestDot style={calendarColor(source)} />
      <span class="grow">
        <span class="ellipsis">{label}</span>
        {statusTexts[status] && <small class="ellipsis">{statusTexts[status]}</small>}
      </span>
      <Switch
        label={`Show ${label}`}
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
