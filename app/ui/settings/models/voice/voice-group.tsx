import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { settingsValue } from '../../../data/settings.ts';
import { LearnedWordsRow } from './learned-words-row.tsx';
import { ReadingVoiceRow } from './reading-voice-row.tsx';

export function VoiceGroup() {
  const { voice, profile } = settingsValue.value ?? {};
  if (!voice) return null;
  return (
    <SettingsGroup id="settings-voice" title="Voice">
      <ReadingVoiceRow language={profile?.language ?? ''} />
      <LearnedWordsRow words={voice.vocabulary} />
    </SettingsGroup>
  );
}
