import './calendar-source-row.css';
import { useState } from 'preact/hooks';
import { calendarKindFacts, isSignInKind } from '../../../../common/connectors/calendar-kinds.ts';
import type { CalendarSourceView } from '../../../../common/records/calendar-source.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { Button } from '../../controls/button.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { Select } from '../../controls/select/select.tsx';
import { Tag } from '../../controls/tag.tsx';
import { relativeTime } from '../../controls/time-texts.ts';
import { useNow } from '../../controls/use-now.ts';
import { isRoom } from '../../data/calendar/calendar-window.ts';
import { setSourceVisible } from '../../data/calendar/set-source-visible.ts';
import { sourceKind } from '../../data/calendar/source-kind.ts';
import { calendarSourceList } from '../../data/lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { TokenDialog } from '../apps/token-dialog.tsx';
import { connectCalendar, connectMethods } from './connect-calendar.ts';

export function CalendarSourceRow({ source }: { source: CalendarSourceView }) {
  const { id, ownerId, kind, label, visible, status, calendars } = source;
  const { by, afterRemoval } = calendarKindFacts(kind);
  const [isChanging, setChanging] = useState(false);
  const [busy, run] = useBusyAction();
  const sync = syncStatus(source, useNow(minuteMs));
  const signIn = isSignInKind(kind) ? kind : undefined;

  const password = {
    name: label,
    label: 'App password',
    connect: async (value: string) =>
      calendarSourceList.put(await rpc.call('calendar.setPassword', { id, password: value })),
  };

  async function choose(takesNew: string): Promise<void> {
    calendarSourceList.put(await rpc.call('calendar.updateSource', { id, takesNew }));
  }

  async function remove(): Promise<void> {
    const body = `Its events leave the Tasks page. ${afterRemoval}`;
    if (!(await confirmDialog({ title: `Remove ${label}?`, body, confirmLabel: 'Remove', danger: true }))) return;
    await run(async () => {
      await rpc.call('calendar.removeSource', { id });
      await calendarSourceList.reload();
    }, 'Could not remove');
  }

  return (
    <SettingsRow
      label={label}
      tags={by === 'link' && <Tag>Read only</Tag>}
      hint={
        <>
          {isRoom(ownerId) ? 'Room calendar' : sourceKind(source)}
          {' · '}
          <span class={sync.problem && 'toned tone-error'}>{sync.text}</span>
          {by === 'link' && (
            <>
              <br />
              Connect Google Calendar or Outlook so the team can add appointments
            </>
          )}
          {calendars && canCall('calendar.updateSource') && (
            <span class="takes-new">
              New appointments go to{' '}
              <Select
                label={`New appointments of ${label} go to`}
                value={calendars.find(({ takesNew }) => takesNew)?.id}
                options={calendars.map((calendar) => ({ value: calendar.id, label: calendar.name }))}
                disabled={busy}
                onChange={(takesNew) => run(() => choose(takesNew), 'Could not save')}
              />
            </span>
          )}
        </>
      }
      reserve
    >
      {signIn && status === 'reconnect' && canCall(connectMethods[signIn]) && (
        <Button busy={busy} onClick={() => run(() => connectCalendar(signIn))}>
          Connect again
        </Button>
      )}
      {by === 'password' && status === 'error' && canCall('calendar.setPassword') && (
        <Button onClick={() => setChanging(true)}>Change password</Button>
      )}
      <TokenDialog target={isChanging ? password : undefined} onClose={() => setChanging(false)} />
      {!isRoom(ownerId) && canCall('calendar.updateSource') && (
        <Switch
          label={`Show ${label} on the Tasks page`}
          checked={visible}
          disabled={busy}
          onChange={(shown) => run(() => setSourceVisible(source, shown))}
        />
      )}
      {canCall('calendar.removeSource') && (
        <Button variant="ghost" aria-label={`Remove ${label}`} disabled={busy} onClick={remove}>
          Remove
        </Button>
      )}
    </SettingsRow>
  );
}

/** How the last read of a calendar went. */
function syncStatus(
  { status, error, lastSyncAt }: Pick<CalendarSourceView, 'status' | 'error' | 'lastSyncAt'>,
  now: number,
): { text: string; problem?: true } {
  const last = lastSyncAt !== undefined && relativeTime(lastSyncAt, now);
  switch (status) {
    case 'syncing':
      return { text: 'Syncing…' };
    case 'reconnect':
      return { text: error ?? 'Sign-in expired. Connect again.', problem: true };
    case 'error':
      return {
        text: presentTexts([error ?? 'The last sync failed', last && `Last synced ${last}`]).join(' · '),
        problem: true,
      };
    case 'ok':
      return { text: last ? `Synced ${last}` : 'Not synced yet' };
  }
}
