import { useEffect, useState } from 'preact/hooks';
import type { BrokerState, DesktopBroker } from '../../../../common/desktop/desktop-api.ts';
import type { Preferences } from '../../../../common/settings/settings.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { Button } from '../../controls/button.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { CopyBox } from '../../controls/copy-box.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { Select } from '../../controls/select/select.tsx';
import { systemInfo } from '../../data/load/store-state.ts';
import { desktopApi, phoneHostPort } from '../../foundation/hosts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { osNameOf } from '../../foundation/os-name.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { isPcWindow, osName } from '../../foundation/platform.ts';
import { phoneAudioOption, setPhoneAudio } from '../../voice/phone/phone-audio.ts';
import { saveSettings } from '../save-settings.ts';
import { hasRowHere, settingLabel } from '../setting-rows.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';

const speeds = [
  { value: 'default', label: 'Default' },
  { value: '0.5', label: 'Fast' },
  { value: '0.7', label: 'Quick' },
  { value: '1', label: 'Like you' },
  { value: '1.5', label: 'Slow' },
];

const lookAgainMs = 3 * secondMs;

type PreferenceSwitch = 'openAtLogin' | 'keepPcAwake' | 'memoryAwareTurns' | 'enterSends';

export function BehaviorSection({ preferences, pace }: { preferences: Preferences; pace?: number }) {
  const remote = !isPcWindow && canEditSettings();
  const toPc = remote ? 'On your PC: ' : '';
  const installed = systemInfo.value?.packaged === true;
  const awakeFailure = useAwakeFailure(preferences.keepPcAwake);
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
            pcOs === 'windows' ? 'Start with Windows' : settingLabel('preferences.openAtLogin'),
            `${toPc}Opens the app when the PC starts and keeps agents working in the background${installed ? '' : ' – in the installed app'}`,
            !installed,
          )}
          {row(
            'keepPcAwake',
            settingLabel('preferences.keepPcAwake'),
            awakeFailure
              ? `${toPc}It cannot be kept awake now: ${awakeFailure}`
              : `${toPc}Stays awake on mains power; on battery only for active turns or queued night work. The screen may turn off.`,
          )}
          {row(
            'memoryAwareTurns',
            settingLabel('preferences.memoryAwareTurns'),
            `${toPc}Wait before starting more agent turns when memory is low. Running turns are not stopped.`,
          )}
        </>
      )}
      <PointerSpeedRow pace={pace} toPc={toPc} />
      {phoneHostPort && <PhoneAudioRow />}
      {hasRowHere('preferences.enterSends') &&
        row(
          'enterSends',
          settingLabel('preferences.enterSends'),
          preferences.enterSends ? 'Shift+Enter for a new line' : 'Ctrl+Enter sends',
        )}
      <SandboxNote />
      <BubbleNote />
      {desktopApi?.broker && <BrokerRow broker={desktopApi.broker} />}
      <ShellNote />
    </SettingsGroup>
  );
}

/** A system may refuse it a moment after the switch was turned on. */
function useAwakeFailure(on: boolean): string | undefined {
  const { data = systemInfo.value, reload } = useLoad(() => rpc.call('system.info'), [on]);
  useEffect(() => {
    const timer = setInterval(reload, lookAgainMs);
    return () => clearInterval(timer);
  }, []);
  return on ? data?.awakeFailure : undefined;
}

/** What a colleague may set there: all else is of the owner's PC. */
export function PhoneBehavior() {
  return (
    phoneAudioOption() && (
      <SettingsGroup title="Behavior">
        <PhoneAudioRow />
      </SettingsGroup>
    )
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

// What the person may have to act on at the PC.

function SandboxNote() {
  const off = systemInfo.value?.sandboxOff;
  if (!off) return null;
  const danger = pcText("Websites in Tamsel's browser are not walled off from this PC.");
  if (!off.fix)
    return <SettingsRow label="Browser sandbox is off" hint={`${danger} Tamsel was started with --no-sandbox.`} />;
  return (
    <SettingsRow
      label="Browser sandbox is off"
      hint={`${danger} Run this once in a terminal, then quit Tamsel from its tray icon and open it again:`}
      stack
    >
      <CopyBox text={off.fix} label="Copy command" />
    </SettingsRow>
  );
}

function BubbleNote() {
  const bubble = useLoad(async () => desktopApi?.bubbleState?.(), []).data;
  return bubble?.wayland ? <SettingsRow label="Floating bubble isn't available on Wayland yet" /> : null;
}

function ShellNote() {
  const { platform, posixShell } = systemInfo.value ?? {};
  if (platform !== 'win32' || posixShell?.kind !== 'none' || posixShell.gitBash === 'missing') return null;
  const gitBash = posixShell.gitBash === 'blocked' ? 'Smart App Control blocks Git Bash' : 'Git Bash does not start';
  return (
    <SettingsRow
      label={pcText('No bash on this PC')}
      hint={`${gitBash} and WSL has no Linux distribution – agents run their commands in PowerShell`}
    />
  );
}

/** `toPc` begins the hint for somebody who is not at the PC. */
function PointerSpeedRow({ pace, toPc }: { pace?: number; toPc: string }) {
  const editable = canEditSettings();
  const chosen = String(pace ?? 'default');
  const custom = speeds.some(({ value }) => value === chosen) ? [] : [{ value: chosen, label: `Custom (${chosen})` }];
  const about = pcText(
    'How fast the agents move the mouse in your style: Like you = the speed of your recorded hand; Default: 1 in the browsers, 0.5 for this PC',
  );
  return (
    <SettingsRow label={settingLabel('pointer.pace')} hint={editable ? toPc + about : settingsLockNote()}>
      <Select
        label={settingLabel('pointer.pace')}
        value={chosen}
        options={[...speeds, ...custom]}
        disabled={!editable}
        onChange={(speed) => saveSettings({ pointer: { pace: speed === 'default' ? null : Number(speed) } })}
      />
    </SettingsRow>
  );
}

/** Sets up the Windows service that lets agents work on the lock screen. No row while there is nothing to do. */
function BrokerRow({ broker }: { broker: DesktopBroker }) {
  const [current, setCurrent] = useState<BrokerState>();
  useEffect(() => {
    let heard = false;
    const take = (state: BrokerState) => {
      heard = true;
      setCurrent(state);
    };
    const stop = broker.onState(take);
    broker.state().then(
      (state) => heard || take(state),
      () => {},
    );
    return () => {
      heard = true;
      stop();
    };
  }, [broker]);

  if (current?.state === 'other-user') {
    return (
      <SettingsRow
        label={pcText('Broker belongs to another Windows user of this PC')}
        hint="It serves the Windows user who set it up. Agents in this Windows account work without the lock screen and Windows prompts."
      />
    );
  }
  const hint = current && setUpHint(current);
  if (!hint) return null;
  const { older, state } = current;

  async function setUp(): Promise<void> {
    const failure = older ? 'Could not update the broker' : 'Could not set up the broker';
    const next = await runOrNotify(() => broker.setUp(), failure);
    if (next) setCurrent(next);
  }

  return (
    <SettingsRow label={older ? 'Broker update available' : 'Broker not set up'} hint={hint}>
      <Button busy={state !== 'missing'} onClick={setUp}>
        {older ? 'Update' : 'Set up'}
      </Button>
    </SettingsRow>
  );
}

function setUpHint({ state, why, older }: BrokerState): string | undefined {
  const purpose = 'Lets agents in Trust AI mode operate the lock screen and Windows prompts';
  if (state === 'asking') return 'Answer in the Tamsel dialog';
  if (state === 'waiting') return 'Allow the Windows prompt. If it blinks in the taskbar, click it.';
  if (state !== 'missing') return undefined;
  return why === 'failed' ? `${older ? 'Update' : 'Setup'} failed. ${purpose}.` : purpose;
}
