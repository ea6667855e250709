import './calendar-page.css';
import { signal } from '@preact/signals';
import { useEffect, useState } from 'preact/hooks';
import {
  calendarKindFacts,
  isSignInKind,
  type SignInKind,
  signInKinds,
} from '../../../../common/connectors/calendar-kinds.ts';
import type { CalendarSignIn, CalendarSourceView } from '../../../../common/records/calendar-source.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { TimeWindow } from '../../../../common/time/time-window.ts';
import { Button } from '../../controls/button.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { together } from '../../controls/listen.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { Select } from '../../controls/select/select.tsx';
import { Tag } from '../../controls/tag.tsx';
import { relativeTime } from '../../controls/time-texts.ts';
import { useNow } from '../../controls/use-now.ts';
import { isRoom } from '../../data/calendar/calendar-window.ts';
import { setSourceVisible } from '../../data/calendar/set-source-visible.ts';
import { sourceKind } from '../../data/calendar/source-kind.ts';
import { useOnThisPc } from '../../data/company-pcs.ts';
import { calendarSourceList } from '../../data/lists.ts';
import { settingsValue, updateSettings } from '../../data/settings.ts';
import { needsHttps, opensOverHttps } from '../../foundation/link/needs-https.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { isOnPc, openOutside } from '../../foundation/platform.ts';
import { canOpenOnPc, openOnPc } from '../../pane/websites/open-on-pc.ts';
import { TokenDialog } from '../apps/token-dialog.tsx';
import { HoursFields } from '../hours-fields.tsx';
import { ListState } from '../list-state.tsx';
import { settingLabel } from '../setting-rows.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';
import { AddCaldavRow, AddIcsRow } from './add-source-rows.tsx';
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

const connectMethods = {
  google: 'calendar.connectGoogle',
  microsoft: 'calendar.connectMicrosoft',
} as const satisfies Record<SignInKind, string>;

const connectFailures: Record<SignInKind, string> = {
  google: 'Could not connect Google Calendar',
  microsoft: 'Could not connect Outlook / Microsoft 365',
};

/** The sign-in page that was opened last, for a person whose browser did not show it. */
const signInPages = signal<Partial<Record<SignInKind, string>>>({});

export function CalendarPage() {
  return (
    <>
      {session.value?.kind !== 'person' && <WorkingHours />}
      <CalendarsSection />
    </>
  );
}

function WorkingHours() {
  const day = settingsValue.value?.day;
  if (!day) return null;
  const editable = canEditSettings();
  return (
    <SettingsGroup title="Tasks" hint={!editable && settingsLockNote()}>
      <SettingsRow label={settingLabel('day.workStart', 'day.workEnd')} disabled={!editable}>
        <HoursFields
          hours={{ from: day.workStart, to: day.workEnd }}
          labels={{ from: 'Work starts', to: 'Work ends' }}
          save={saveWorkingHours}
        />
      </SettingsRow>
    </SettingsGroup>
  );
}

async function saveWorkingHours({ from, to }: TimeWindow): Promise<void> {
  if (from >= to) throw new Error('Work has to end after it starts.');
  await updateSettings({ day: { workStart: from, workEnd: to } });
}

function CalendarsSection() {
  const { data: sources, error, loading } = useList(calendarSourceList);
  const onThisPc = useOnThisPc();
  return (
    <SettingsGroup
      id="settings-calendars"
      title={`Calendars${onThisPc}`}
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
  const {
    data,
    error: unread,
    loading,
    reload,
  } = useLoad(async () => (canCall(stateMethod) ? rpc.call(stateMethod) : undefined), [kind]);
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
          (unread ?? (loading ? 'Loading…' : noApp))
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

function CalendarSourceRow({ source }: { source: CalendarSourceView }) {
  const { id, ownerId, kind, label, visible, status, calendars, unclear } = source;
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
          {unclear && (
            <>
              <br />
              <span class="toned tone-warn">
                The later dates of {countOf(unclear, 'repeating appointment')} can’t be read
              </span>
            </>
          )}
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

/** The runtime opens the sign-in in the PC's browser. */
async function connectCalendar(kind: SignInKind): Promise<void> {
  const answer = await runOrNotify(() => rpc.call(connectMethods[kind]), connectFailures[kind]);
  if (!answer) return;
  signInPages.value = { ...signInPages.peek(), [kind]: answer.authUrl };
  if (canOpenOnPc()) await openOnPc(answer.authUrl);
}
