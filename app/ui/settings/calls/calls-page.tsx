import { useEffect, useState } from 'preact/hooks';
import { callWords } from '../../../../common/calls/call-constants.ts';
import type { Result, Sent } from '../../../../common/methods/methods.ts';
import { isOwnDevice } from '../../../../common/records/device.ts';
import {
  type RingMode,
  type RingNight,
  ringModes,
  ringNights,
  type VoiceEngineChoice,
  voiceEngineChoices,
} from '../../../../common/settings/choices.ts';
import type { SettingsPatch } from '../../../../common/settings/settings.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { callErrorText } from '../../calls/state/call-errors.ts';
import { Button } from '../../controls/button.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { writeClipboard } from '../../controls/clipboard.ts';
import { SettingsInput } from '../../controls/fields/settings-input.tsx';
import { useList } from '../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { Select } from '../../controls/select/select.tsx';
import { deviceList } from '../../data/devices.ts';
import { deviceNames } from '../../data/namesakes.ts';
import { settingsValue } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { ListState } from '../list-state.tsx';
import { saveSettings } from '../save-settings.ts';
import { settingLabel } from '../setting-rows.ts';
import { canEditSettings } from '../settings-lock.ts';

const voiceTexts: Record<VoiceEngineChoice, { label: string; hint: string }> = {
  auto: {
    label: 'Auto',
    hint: 'The first that can run: your ChatGPT plan (if switched on for calls), an API key engine, then the free voice',
  },
  'codex-live': {
    label: 'ChatGPT plan',
    hint: 'Unofficial – may stop working; OpenAI does not offer this officially',
  },
  'gpt-live': { label: 'API key engine', hint: 'Fast and natural; costs money per minute' },
  'gpt-realtime': { label: 'GPT Realtime', hint: 'On an API key; costs money per minute' },
  'gemini-live': { label: 'Gemini Live', hint: 'On an API key; costs money per minute' },
  talker: { label: 'Free voice', hint: 'Slower, costs nothing' },
};

const voices = voiceEngineChoices.map((value) => ({ value, ...voiceTexts[value] }));

const nightTexts: Record<RingNight, string> = {
  display: 'Display only',
  'phone-sound': 'Phone may ring for urgent calls',
};
const nightOptions = ringNights.map((value) => ({ value, label: nightTexts[value] }));

const ringTexts: Record<RingMode, string> = { sound: 'Ring with sound', display: 'Display only', never: 'Never' };
const ringOptions = ringModes.map((value) => ({ value, label: ringTexts[value] }));

const deviceKinds = { pc: 'PC', phone: 'Phone', browser: 'Browser' };

export function CallsSettingsPage() {
  const settings = settingsValue.value;
  if (!settings) return null;
  const { voice, calls = {} } = settings;
  const disabled = !canEditSettings();
  return (
    <>
      <SettingsGroup title={settingLabel('voice.engine')}>
        <SettingsRow
          label="Voice"
          hint={voiceTexts[voice.engine].hint}
          below={
            <small>
              A paid or unofficial voice runs only when you switch it on in Settings › Models: the ChatGPT plan at its
              account, an API key engine by picking its account for Voice conversation.
            </small>
          }
        >
          <Select
            label={settingLabel('voice.engine')}
            value={voice.engine}
            options={voices}
            disabled={disabled}
            onChange={(engine) => saveSettings({ voice: { engine } })}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title={settingLabel('calls.devices')} hint="How each device may ring when an agent calls you">
        <DeviceRingRows devices={calls.devices} />
        <SettingsRow label={settingLabel('calls.ringNight')} hint="Your quiet hours, else 22:00–07:00">
          <Select
            label={settingLabel('calls.ringNight')}
            value={calls.ringNight ?? 'display'}
            options={nightOptions}
            disabled={disabled}
            onChange={(ringNight) => saveCallSettings({ ringNight })}
          />
        </SettingsRow>
      </SettingsGroup>
      <CallWordsGroup {...calls} />
      <AudioPortGroup on={calls.audioPort === true} />
    </>
  );
}

interface CallWords {
  stopWords?: readonly string[];
  resumeWords?: readonly string[];
}

/** What stops the agents' work by voice, and lets it go on. */
function CallWordsGroup(chosen: CallWords) {
  const { stop, resume } = callWords(chosen);
  const field = (label: string, words: readonly string[], save: (words: string[] | null) => unknown) => (
    <SettingsInput
      class="wide"
      label={label}
      value={words.join(', ')}
      disabled={!canEditSettings()}
      onCommit={(text) => save(wordsOf(text))}
    />
  );
  return (
    <SettingsGroup
      title={settingLabel('calls.stopWords')}
      hint="Say one of these in a call, on its own, and the agents' work stops. Then explain; a continue word lets them go on."
    >
      <SettingsRow stack label="Stop">
        {field(settingLabel('calls.stopWords'), stop, (words) => saveCallSettings({ stopWords: words }))}
      </SettingsRow>
      <SettingsRow
        stack
        label="Continue"
        below={<small>Separate words with commas. Empty: the built-in German and English words again.</small>}
      >
        {field(settingLabel('calls.resumeWords'), resume, (words) => saveCallSettings({ resumeWords: words }))}
      </SettingsRow>
    </SettingsGroup>
  );
}

/** Nothing goes back to the built-in ones. */
function wordsOf(text: string): string[] | null {
  const words = text.split(',').flatMap((word) => word.trim() || []);
  return words.length > 0 ? words : null;
}

/** A phone may have joined by its browser, which rings as well. Those of colleagues never do. */
function DeviceRingRows({ devices = {} }: { devices?: Record<string, RingMode> }) {
  const { data, error, loading } = useList(deviceList);
  if (error || loading) return <ListState error={error} loading={loading} />;
  const self = data.find((device) => device.self);
  const listed = data.filter((device) => isOwnDevice(device, self) && device.status !== 'revoked');
  if (listed.length === 0)
    return <SettingsRow label={<span class="muted">Your devices show here once they are connected.</span>} />;
  const names = deviceNames(listed);
  return (
    <>
      {listed.map(({ id, ...device }) => (
        <SettingsRow
          key={id}
          label={names.get(id)}
          hint={presentTexts([deviceKinds[device.kind], device.kind !== 'pc' && device.asks && 'you use it now']).join(
            ' · ',
          )}
        >
          <Select
            label={`Ringing on ${names.get(id)}`}
            value={devices[id] ?? 'sound'}
            options={ringOptions}
            disabled={!canEditSettings()}
            onChange={(mode) => saveCallSettings({ devices: { [id]: mode } })}
          />
        </SettingsRow>
      ))}
    </>
  );
}

interface Port {
  answer?: Result<'calls.audioPort'>;
  /** Why it is not known. */
  note?: string;
}

/** Where other programs on the PC send and hear a call's sound. */
function AudioPortGroup({ on }: { on: boolean }) {
  const [{ answer, note }, setPort] = useState<Port>({});
  useEffect(() => {
    setPort({});
    if (on) void ask();
  }, [on]);
  if (!canCall('calls.audioPort')) return null;

  async function ask(asked: Sent<'calls.audioPort'> = {}): Promise<string | undefined> {
    try {
      const port = await rpc.call('calls.audioPort', asked);
      setPort({ answer: port.on ? port : undefined });
      return port.token;
    } catch (error) {
      setPort((before) => ({ ...before, note: callErrorText(error) }));
      return undefined;
    }
  }

  const copy = (text = '') => runOrNotify(() => writeClipboard(text), 'Not copied');
  const { url, token } = (on && answer) || {};
  const copyToken = async () => {
    const given = token ?? (await ask({ token: true }));
    if (given) await copy(given);
  };
  return (
    <SettingsGroup
      title="Connect other apps (Audio Port)"
      hint={pcText("Other apps on this PC can send and hear a call's audio – only from this PC, only with the token")}
    >
      <SettingsRow label={settingLabel('calls.audioPort')} hint={on ? note : undefined}>
        <Switch
          label={settingLabel('calls.audioPort')}
          checked={on}
          disabled={!canEditSettings()}
          onChange={(audioPort) => saveCallSettings({ audioPort })}
        />
      </SettingsRow>
      {url && (
        <SettingsRow label="Address" hint={url}>
          <Button variant="ghost" onClick={() => copy(url)}>
            Copy
          </Button>
        </SettingsRow>
      )}
      {url && (
        <SettingsRow label="Token" hint="••••••••">
          {session.value?.kind === 'owner' && (
            <Button variant="ghost" onClick={copyToken}>
              Copy
            </Button>
          )}
          <Button variant="ghost" onClick={() => ask({ rotate: true })}>
            New token
          </Button>
        </SettingsRow>
      )}
    </SettingsGroup>
  );
}

function saveCallSettings(calls: SettingsPatch['calls']): Promise<void> {
  return saveSettings({ calls });
}
