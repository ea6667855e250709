import { type VoiceEngineChoice, voiceEngineChoices } from '../../../../common/settings/choices.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { Select } from '../../controls/select/select.tsx';
import { settingsValue } from '../../data/settings.ts';
import { saveSettings } from '../save-settings.ts';
import { canEditSettings } from '../settings-lock.ts';
import { AudioPortGroup } from './audio-port-group.tsx';
import { CallWordsGroup } from './call-words-group.tsx';
import { DeviceRingRows } from './device-ring-rows.tsx';
import { saveCallSettings } from './save-call-settings.ts';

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

const nights = [
  { value: 'display', label: 'Display only' },
  { value: 'phone-sound', label: 'Phone may ring for urgent calls' },
] as const;

export function CallsSettingsPage() {
  const settings = settingsValue.value;
  if (!settings) return null;
  const { voice, calls = {} } = settings;
  const disabled = !canEditSettings();
  return (
    <>
      <SettingsGroup title="Voice for calls">
        <SettingsRow
          label="Voice"
          hint={voiceTexts[voice.engine].hint}
          below={
            <small>
              A paid or unofficial voice runs only when you switch it on: the ChatGPT plan at its account (Settings ›
              Models), an API key engine with realtime voice on.
            </small>
          }
        >
          <Select
            label="Voice for calls"
            value={voice.engine}
            options={voices}
            disabled={disabled}
            onChange={(engine) => saveSettings({ voice: { engine } })}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title="Ringing" hint="How each device may ring when an agent calls you">
        <DeviceRingRows devices={calls.devices} />
        <SettingsRow label="At night" hint="Your quiet hours, else 22:00–07:00">
          <Select
            label="At night"
            value={calls.ringNight ?? 'display'}
            options={nights}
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
