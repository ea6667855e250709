import { useEffect } from 'preact/hooks';
import type { SignInKind } from '../../../../common/connectors/calendar-kinds.ts';
import type { CalendarSignIn } from '../../../../common/records/calendar-source.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { together } from '../../controls/listen.ts';
import { calendarSourceList } from '../../data/lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isOnPc, openOutside } from '../../foundation/platform.ts';
import { connectCalendar, connectMethods, signInPages } from './connect-calendar.ts';

const texts: Record<SignInKind, { label: string; usual: string; noApp: string }> = {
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

/** Gone once such a calendar is connected and well. */
export function ConnectCalendarRow({ kind }: { kind: SignInKind }) {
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
  const { label, usual, noApp } = texts[kind];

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
