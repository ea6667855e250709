import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { calendarSourceList } from '../../data/lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { AddCaldavRow } from './add-caldav-row.tsx';
import { AddIcsRow } from './add-ics-row.tsx';
import { CalendarSourceRow } from './calendar-source-row.tsx';
import { ConnectCalendarRow } from './connect-calendar-row.tsx';
import { AdvancedCalendarApps } from './own-apps/advanced-calendar-apps.tsx';

export function CalendarsSection() {
  const { data: sources, error, loading } = useList(calendarSourceList);
  return (
    <SettingsGroup
      id="settings-calendars"
      title="Calendars"
      actions={canCall('calendar.sync') && sources.length > 0 && <SyncButton />}
    >
      {error && <SettingsRow label="Unavailable" hint={error} />}
      {loading && <SettingsRow label="Loading…" disabled />}
      {!loading && !error && sources.length === 0 && <SettingsRow label="No calendar connected" disabled />}
      {!error && sources.map((source) => <CalendarSourceRow key={source.id} source={source} />)}
      {canCall('calendar.addIcs') && <AddIcsRow />}
      {canCall('calendar.addCaldav') && <AddCaldavRow />}
      <ConnectCalendarRow kind="google" />
      <ConnectCalendarRow kind="microsoft" />
      <AdvancedCalendarApps />
    </SettingsGroup>
  );
}

function SyncButton() {
  const [busy, run] = useBusyAction();
  const syncing = calendarSourceList.items.value.some(({ status }) => status === 'syncing');

  async function sync(): Promise<void> {
    for (const source of await rpc.call('calendar.sync')) calendarSourceList.put(source);
  }

  return (
    <Button variant="ghost" disabled={busy || syncing} onClick={() => run(sync)}>
      {syncing ? 'Syncing…' : 'Sync now'}
    </Button>
  );
}
