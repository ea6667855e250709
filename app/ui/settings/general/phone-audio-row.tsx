import { Switch } from '../../controls/choices/switch.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { phoneAudioOption, setPhoneAudio } from '../../voice/phone/phone-audio.ts';

/** Only in the Android app, which says what it can do. */
export function PhoneAudioRow() {
  const option = phoneAudioOption();
  if (!option) return null;
  const { on, available, title, text } = option;
  return (
    <SettingsRow label={title} hint={text} disabled={!available}>
      <Switch label={title} checked={on && available} disabled={!available} onChange={setPhoneAudio} />
    </SettingsRow>
  );
}
