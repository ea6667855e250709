import { signal } from '@preact/signals';
import { Button } from '../../../controls/button.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { canCall } from '../../../foundation/link/session.ts';
import { settingsQuery } from '../../search/settings-query.ts';
import { canEditSettings } from '../../settings-lock.ts';
import { OwnGoogleApp } from './own-google-app.tsx';
import { OwnMicrosoftApp } from './own-microsoft-app.tsx';

const advancedOpen = signal(false);

/** For a company that signs in with apps of its own. A search reaches into it. */
export function AdvancedCalendarApps() {
  const google = canEditSettings() && canCall('calendar.connectGoogle') && canCall('secrets.save');
  const microsoft = canEditSettings() && canCall('calendar.connectMicrosoft');
  if (!google && !microsoft) return null;
  const open = advancedOpen.value || settingsQuery.value.trim() !== '';
  return (
    <>
      <SettingsRow label="Your own Google or Microsoft app" hint="Use it instead of Tamsel's">
        <Button
          icon={open ? 'caret-down' : 'caret-right'}
          aria-expanded={open}
          onClick={() => (advancedOpen.value = !advancedOpen.value)}
        >
          Advanced
        </Button>
      </SettingsRow>
      {open && google && <OwnGoogleApp />}
      {open && microsoft && <OwnMicrosoftApp />}
    </>
  );
}
