import { useEffect } from 'preact/hooks';
import type { SpeechPurpose } from '../../../../../common/models/local-speech-models.ts';
import type { SpeechModelOffer } from '../../../../../common/models/speech-model-offers.ts';
import type { LocalSpeechModels, SpeechPull } from '../../../../../common/records/hearing.ts';
import { languageName } from '../../../../../common/text/language-name.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { settingsValue } from '../../../data/settings.ts';
import {
  isPulling,
  isRunning,
  localSpeechModels,
  pullPercent,
  pullText,
  refreshLocalModels,
  removeLocalModel,
  speechPulls,
  watchSpeechPulls,
} from '../../../data/speech-models.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { settingLabel } from '../../setting-rows.ts';

const mostNamed = 4;
const purposeNames: Partial<Record<SpeechPurpose, string>> = { stt: 'Dictation', tts: 'Reading voice' };

export function SpeechModelsGroup() {
  useEffect(() => {
    watchSpeechPulls();
    void refreshLocalModels();
  }, []);
  if (!canCall('voice.localModels')) return null;
  const answer = localSpeechModels.value;
  const models = answer?.models.filter(({ id, installed }) => installed || isPulling(id));
  return (
    <SettingsGroup id="settings-speech-models" title={settingLabel('voice.localStt', 'voice.localTts')}>
      {models?.length === 0 && (
        <SettingsRow
          label={<span class="muted">None yet</span>}
          hint="Uses offers them under Speech to text and Text to speech"
        >
          {canCall('voice.pullLocal') && <Button onClick={() => goTo.settings('models', 'stt')}>Get one</Button>}
        </SettingsRow>
      )}
      {answer && models?.map((model) => <SpeechModelRow key={model.id} model={model} engine={answer.engine} />)}
    </SettingsGroup>
  );
}

function SpeechModelRow({ model, engine }: { model: SpeechModelOffer; engine: { ready: boolean } }) {
  const { id, label, installed } = model;
  const [removing, run] = useBusyAction();
  const { localStt, localTts } = settingsValue.value?.voice ?? {};
  const pull = speechPulls.value.get(id);
  const running = isPulling(id);
  const state = running && pull ? `${pullPercent(pull)} %` : installed && [localStt, localTts].includes(id) && 'In use';

  async function remove(): Promise<void> {
    const body = pcText('Its files leave this PC. You can download it again under Uses.');
    if (await confirmDialog({ title: `Remove ${label}?`, body, confirmLabel: 'Remove', danger: true }))
      await removeLocalModel(id);
  }

  return (
    <SettingsRow label={label} hint={speechModelHint(model, engine, pull)}>
      {state && <span class="muted">{state}</span>}
      {canCall('voice.removeLocal') && (
        <Button busy={removing} disabled={running} onClick={() => run(remove, `Could not remove ${label}`)}>
          Remove
        </Button>
      )}
    </SettingsRow>
  );
}

/** What stands under the name of a local speech model. */
function speechModelHint(
  offer: SpeechModelOffer,
  engine: LocalSpeechModels['engine'],
  pull: SpeechPull | undefined,
): string {
  const { recommended, purpose, languages, installed, sizeMb, downloadMb } = offer;
  return [
    recommended && 'Recommended',
    stateText(offer, engine, pull),
    purposeNames[purpose],
    languages.length > mostNamed ? `${languages.length} languages` : languages.map(languageName).join(', '),
    installed ? `${Math.round(sizeMb)} MB ${pcText('on this PC')}` : `${downloadMb} MB download`,
  ]
    .filter(Boolean)
    .join(' · ');
}

function stateText(
  { installed, fit }: SpeechModelOffer,
  engine: LocalSpeechModels['engine'],
  pull: SpeechPull | undefined,
): string | undefined {
  if (pull && isRunning(pull)) return pullText(pull);
  if (pull?.state === 'failed') return pull.error || 'The download failed.';
  if (!engine.ready) return pcText('Cannot run on this PC');
  return !installed && fit === 'too-big' ? pcText('Too big for this PC') : undefined;
}
