import type { SharedEntry } from '../../../../common/records/calendar-list.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import { localDate } from '../../../../common/time/local-time.ts';
import { EmptyState } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { dayWindow, pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { relativeDay } from '../../tasks/task-texts.ts';

const days = 3;

/** What a colleague's own calendar holds next. */
export function PersonCalendar({ personId }: { personId: string }) {
  const zone = pageTimeZone.value;
  const today = localDate(Date.now(), zone);
  const { data, error } = useLoad(
    () => rpc.call('calendar.person', { id: personId, ...dayWindow(today, zone, days) }),
    [personId, today, zone],
  );
  if (!data && !error) return null;
  const nothing = !data
    ? 'The calendar could not be read.'
    : data.reachable
      ? `Nothing in the next ${days} days.`
      : data.note || 'No calendar of theirs is reachable now.';
  return (
    <SettingsGroup label="Calendar" title="Calendar">
      {data?.reachable && data.entries.length > 0 ? (
        data.entries.map((entry) => (
          <SettingsRow key={`${entry.startAt} ${entry.title}`} label={entry.title} hint={whenText(entry, zone)} />
        ))
      ) : (
        <EmptyState>{nothing}</EmptyState>
      )}
    </SettingsGroup>
  );
}

/** "Tomorrow · 09:00–10:00" */
function whenText({ startAt, endAt, allDay }: SharedEntry, zone: string): string {
  const time = allDay ? 'All day' : `${clockTime(startAt, zone)}–${clockTime(endAt, zone)}`;
  return `${capitalized(relativeDay(startAt, Date.now(), zone))} · ${time}`;
}
