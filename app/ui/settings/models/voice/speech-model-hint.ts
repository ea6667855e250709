import type { SpeechPurpose } from '../../../../../common/models/local-speech-models.ts';
import type { SpeechModelOffer } from '../../../../../common/models/speech-model-offers.ts';
import type { LocalSpeechModels, SpeechPull } from '../../../../../common/records/hearing.ts';
import { languageName } from '../../../../../common/text/language-name.ts';
import { isRunning, pullText } from '../../../data/speech-models.ts';
import { pcText } from '../../../foundation/pc-text.ts';

const mostNamed = 4;
const purposeNames: Partial<Record<SpeechPurpose, string>> = { stt: 'Dictation', tts: 'Reading voice' };

/** What stands under the name of a local speech model. */
export function speechModelHint(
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
