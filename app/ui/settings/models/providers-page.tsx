import { Group } from '../../controls/layout/group.tsx';
import { ModelSetupList } from './setup-list/model-setup-list.tsx';
import { UsesGroup } from './uses/uses-group.tsx';
import { SpeechModelsGroup } from './voice/speech-models-group.tsx';
import { VoiceGroup } from './voice/voice-group.tsx';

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
