import type { Preferences } from '../../../../common/settings/settings.ts';
import { Switch } from '../../controls/choices/switch.tsx';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { systemInfo } from '../../data/load/store-state.ts';
import { desktopApi, phoneHostPort } from '../../foundation/hosts.ts';
import { osNameOf } from '../../foundation/os-name.ts';
import { isPcWindow, osName } from '../../foundation/platform.ts';
import { phoneAudioOption, setPhoneAudio } from '../../voice/phone/phone-audio.ts';
import { saveSettings } from '../save-settings.ts';
import { canEditSettings } from '../settings-lock.ts';
import { BrokerRow } from './broker-row.tsx';
import { BubbleNote, SandboxNote, ShellNote } from './pc-notes.tsx';
import { PointerSpeedRow } from './pointer-speed-row.tsx';

type PreferenceSwitch = 'openAtLogin' | 'keepPcAwake' | 'memoryAwareTurns' | 'enterSends';

export function BehaviorSection({ preferences, pace }: { preferences: Preferences; pace?: number }) {
  const remote = !isPcWindow && canEditSettings();
  const toPc = remote ? 'On your PC: ' : '';
  const installed = systemInfo.value?.packaged === true;
  const pcOs = isPcWindow ? osName : osNameOf(systemInfo.value?.platform ?? '');

  const row = (key: PreferenceSwitch, label: string, hint: string, disabled = false) => (
    <SettingsRow label={label} hint={hint} disabled={disabled}>
      <Switch
        label={label}
        checked={preferences[key]}
        disabled={disabled}
        onChange={(on) => saveSettings({ preferences: { [key]: on } })}
      />
    </SettingsRow>
  );

  return (
    <SettingsGroup title="Behavior">
      {(isPcWindow || remote) && (
        <>
          {row(
            'openAtLogin',
            pcOs === 'windows' ? 'Start with Windows' : 'Start at login',
            `${toPc}Opens the app when the PC starts and keeps agents working in the background${installed ? '' : ' – in the installed app'}`,
            !installed,
          )}
          {row(
            'keepPcAwake',
            'Keep this PC awake',
            `${toPc}Stays awake on mains power; on battery only for active turns or queued night work. The screen may turn off.`,
          )}
          {row(
            'memoryAwareTurns',
            'Wait when memory is low',
            `${toPc}Wait before starting more agent turns when memory is low. Running turns are not stopped.`,
          )}
        </>
      )}
      <PointerSpeedRow pace={pace} toPc={toPc} />
      {phoneHostPort && <PhoneAudioRow />}
      {isPcWindow &&
        row('enterSends', 'Enter sends', preferences.enterSends ? 'Shift+Enter for a new line' : 'Ctrl+Enter sends')}
      <SandboxNote />
      <BubbleNote />
      {desktopApi?.broker && <BrokerRow broker={desktopApi.broker} />}
      <ShellNote />
    </SettingsGroup>
  );
}

/** Only in the Android app, which says what it can do. */
function PhoneAudioRow() {
  const option = phoneAudioOption();
  if (!option) return null;
  const { on, available, title, text } = option;
  return (
    <SettingsRow label={title} hint={text} disabled={!available}>
      <Switch label={title} checked={on && available} disabled={!available} onChange={setPhoneAudio} />
    </SettingsRow>
  );
}
