import { useEffect, useState } from 'preact/hooks';
import { asText } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { Switch } from '../../controls/choices/switch.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { nativePost, onNative } from '../../foundation/link/native/native-port.ts';

interface PhoneAudio {
  on: boolean;
  available: boolean;
  title: string;
  text: string;
}

/** Only in the Android app, which says what it can do and keeps the choice. */
export function PhoneAudioRow() {
  const [option, setOption] = useState<PhoneAudio>();
  useEffect(() => {
    const stop = onNative('phoneAudio', ({ on, available, title, text }) => {
      if (typeof on !== 'boolean' || typeof available !== 'boolean') return;
      const label = firstChars(asText(title), 80) || 'Include phone audio';
      setOption({ on, available, title: label, text: firstChars(asText(text), 400) });
    });
    nativePost({ t: 'phoneAudio' });
    return stop;
  }, []);

  if (!option) return null;
  const { on, available, title, text } = option;
  return (
    <SettingsRow label={title} hint={text} disabled={!available}>
      <Switch
        label={title}
        checked={on && available}
        disabled={!available}
        onChange={(wanted) => nativePost({ t: 'phoneAudio', on: wanted })}
      />
    </SettingsRow>
  );
}
