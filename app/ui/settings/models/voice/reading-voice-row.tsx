import { useEffect, useState } from 'preact/hooks';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { Select } from '../../../controls/select/select.tsx';
import { isSystemVoice, replyVoice, setReadingVoice } from '../../../voice/speech-out/reading-voice.ts';
import { prefersNativeVoice, systemVoice, systemVoices } from '../../../voice/speech-out/system-voice.ts';

const defaultVoice = { value: '', label: 'Default' };

export function ReadingVoiceRow({ language }: { language: string }) {
  const [voices, setVoices] = useState(systemVoices);
  useEffect(() => systemVoice.onVoices(() => setVoices(systemVoices())), []);
  const inForce = replyVoice();
  const chosen = isSystemVoice(inForce) ? inForce : '';
  const { offered, missing, otherLanguage } = voicesForLanguage(voices, language, chosen);
  const names = chosen && !offered.includes(chosen) ? [...offered, chosen] : offered;
  const hint = missing
    ? 'Not on this device – the default voice is used'
    : otherLanguage
      ? 'Not a voice for the profile language – replies are read with it anyway'
      : prefersNativeVoice()
        ? 'No voice to pick here – the phone’s own voice follows Android’s text-to-speech settings'
        : 'Reads replies aloud on this device';
  return (
    <SettingsRow label="Reading voice" hint={hint}>
      <Select
        label="Reading voice"
        value={chosen}
        options={[defaultVoice, ...names.map((name) => ({ value: name, label: name }))]}
        onChange={setReadingVoice}
      />
    </SettingsRow>
  );
}

interface Voice {
  name: string;
  /** Such as "de-AT"; some phones write "de_AT". */
  lang: string;
}

interface OfferedVoices {
  offered: string[];
  /** The chosen voice is not on this device. */
  missing: boolean;
  /** It is, but speaks another language. */
  otherLanguage: boolean;
}

export function voicesForLanguage(voices: readonly Voice[], language: string, chosen: string): OfferedVoices {
  const base = language.split('-')[0]?.toLowerCase() ?? '';
  const fitting = voices.filter(({ lang }) => lang.toLowerCase().startsWith(base));
  const offered = [...new Set((fitting.length > 0 ? fitting : voices).map(({ name }) => name))];
  const isHere = voices.some(({ name }) => name === chosen);
  return {
    offered,
    missing: chosen !== '' && voices.length > 0 && !isHere,
    otherLanguage: isHere && !offered.includes(chosen),
  };
}
