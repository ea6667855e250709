import { signInKinds } from '../../../../common/connectors/calendar-kinds.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { calendarSourceList } from '../../data/lists.ts';
import { needsHttps, opensOverHttps } from '../../foundation/link/needs-https.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { ListState } from '../list-state.tsx';
import { AddCaldavRow, AddIcsRow } from './add-source-rows.tsx';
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
      <ListState loading={loading} error={error} empty={sources.length === 0}>
        No calendar connected{opensOverHttps('calendar.addIcs') && `. ${needsHttps('Connecting one')}`}
      </ListState>
      {!error && sources.map((source) => <CalendarSourceRow key={source.id} source={source} />)}
      {canCall('calendar.addIcs') && <AddIcsRow />}
      {canCall('calendar.addCaldav') && <AddCaldavRow />}
      {signInKinds.map((kind) => (
        <ConnectCalendarRow key={kind} kind={kind} />
      ))}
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
