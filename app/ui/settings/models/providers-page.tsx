import { Group, SettingsGroup } from '../../controls/layout/group.tsx';
import { settingsValue } from '../../data/settings.ts';
import { ModelSetupList } from './setup-list/model-setup-list.tsx';
import { UsesGroup } from './uses/uses-group.tsx';
import { LearnedWordsRow } from './voice/learned-words-row.tsx';
import { ReadingVoiceRow } from './voice/reading-voice-row.tsx';
import { SpeechModelsGroup } from './voice/speech-models-group.tsx';

export function ProvidersPage() {
  return (
    <>
      <Group id="settings-models" title="Providers">
        <ModelSetupList />
      </Group>
      <UsesGroup />
      <VoiceGroup />
      <SpeechModelsGroup />
    </>
  );
}

function VoiceGroup() {
  const { voice, profile } = settingsValue.value ?? {};
  if (!voice) return null;
  return (
    <SettingsGroup id="settings-voice" title="Voice">
      <ReadingVoiceRow language={profile?.language ?? ''} />
      <LearnedWordsRow words={voice.vocabulary} />
    </SettingsGroup>
  );
}
