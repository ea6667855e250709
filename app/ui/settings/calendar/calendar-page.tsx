import { useEffect } from 'preact/hooks';
import { type SignInKind, signInKinds } from '../../../../common/connectors/calendar-kinds.ts';
import type { CalendarSignIn } from '../../../../common/records/calendar-source.ts';
import type { DaySettings } from '../../../../common/settings/settings.ts';
import { clockMinutes } from '../../../../common/time/local-time.ts';
import { Button } from '../../controls/button.tsx';
import { SettingsInput } from '../../controls/fields/settings-input.tsx';
import { typedClock } from '../../controls/fields/typed-clock.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { together } from '../../controls/listen.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { calendarSourceList } from '../../data/lists.ts';
import { settingsValue, updateSettings } from '../../data/settings.ts';
import { needsHttps, opensOverHttps } from '../../foundation/link/needs-https.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { isOnPc, openOutside } from '../../foundation/platform.ts';
import { ListState } from '../list-state.tsx';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';
import { AddCaldavRow, AddIcsRow } from './add-source-rows.tsx';
import { CalendarSourceRow } from './calendar-source-row.tsx';
import { connectCalendar, connectMethods, signInPages } from './connect-calendar.ts';
import { AdvancedCalendarApps } from './own-apps/advanced-calendar-apps.tsx';

const signInTexts: Record<SignInKind, { label: string; usual: string; noApp: string }> = {
  google: {
    label: 'Connect Google Calendar',
    usual: 'Reads your main calendar and writes to-do blocks to an “Tamsel” calendar',
    noApp: 'No Google app in this build – add your own under Advanced',
  },
  microsoft: {
    label: 'Connect Outlook / Microsoft 365 (Teams)',
    usual: 'Reads your calendar; meetings Tamsel makes get a Teams link',
    noApp: "No Microsoft app in this build – add your own under Advanced, or add Outlook's published ICS link above.",
  },
};

export function CalendarPage() {
  return (
    <>
      {session.value?.kind !== 'person' && <WorkingHours />}
      <CalendarsSection />
    </>
  );
}

type Hours = Pick<DaySettings, 'workStart' | 'workEnd'>;

function WorkingHours() {
  const day = settingsValue.value?.day;
  if (!day) return null;
  const { workStart, workEnd } = day;
  const editable = canEditSettings();
  const time = (label: string, key: keyof Hours) => (
    <SettingsInput
      class="clock"
      label={label}
      disabled={!editable}
      value={day[key]}
      onCommit={(typed) =>
        runOrNotify(() => saveHours({ workStart, workEnd, [key]: typedClock(typed) ?? typed }), 'Could not save')
      }
    />
  );
  return (
    <SettingsGroup title="Tasks" hint={!editable && settingsLockNote()}>
      <SettingsRow label="Working hours" disabled={!editable}>
        {time('Work starts', 'workStart')}
        to
        {time('Work ends', 'workEnd')}
      </SettingsRow>
    </SettingsGroup>
  );
}

async function saveHours({ workStart, workEnd }: Hours): Promise<void> {
  const [start, end] = [clockMinutes(workStart), clockMinutes(workEnd)];
  if (start === undefined || end === undefined) throw new Error('Use a time like 08:00.');
  if (start >= end) throw new Error('Work has to end after it starts.');
  await updateSettings({ day: { workStart, workEnd } });
}

function CalendarsSection() {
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

/** Gone once such a calendar is connected and well. */
function ConnectCalendarRow({ kind }: { kind: SignInKind }) {
  const stateMethod = `calendar.${kind}` as const;
  const [busy, run] = useBusyAction();
  const { data, reload } = useLoad(async () => (canCall(stateMethod) ? rpc.call(stateMethod) : undefined), [kind]);
  useEffect(() => together(rpc.on('calendar.sources', reload), rpc.on('settings.updated', reload)), []);
  // A sign-in may have begun at the calendar that asks for a new one.
  const page = signInPages.value[kind];
  useEffect(() => void (page && reload()), [page]);

  const { configured = false, waiting, error }: Partial<CalendarSignIn> = data ?? {};
  const connected = calendarSourceList.items.value.some((source) => source.kind === kind);
  if (!canCall(connectMethods[kind]) || (connected && !waiting && !error)) return null;
  const { label, usual, noApp } = signInTexts[kind];

  async function connect(): Promise<void> {
    await connectCalendar(kind);
    await reload();
  }

  return (
    <SettingsRow
      label={label}
      hint={
        !configured ? (
          noApp
        ) : waiting ? (
          <>
            {isOnPc ? 'Finish signing in in your browser' : 'Sign in in the PC browser'}{' '}
            {page && isOnPc && (
              <button type="button" class="link touch-target" onClick={() => openOutside(page)}>
                Open the sign-in page
              </button>
            )}
          </>
        ) : error ? (
          <span class="toned tone-error">{error}</span>
        ) : (
          usual
        )
      }
    >
      <Button busy={busy} disabled={!configured || waiting} onClick={() => run(connect)}>
        {waiting ? 'Waiting…' : 'Connect'}
      </Button>
    </SettingsRow>
  );
}
