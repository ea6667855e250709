export type SpeechPurpose = 'stt' | 'tts';

/** The models with which this PC hears and speaks without any account. */
const speechModels: { id: string; purpose: SpeechPurpose }[] = [
  { id: 'fastconformer-de-int8', purpose: 'stt' },
  { id: 'canary-180m-flash-int8', purpose: 'stt' },
  { id: 'parakeet-tdt-0.6b-v3-int8', purpose: 'stt' },
  { id: 'supertonic-3-int8', purpose: 'tts' },
];

export function localSpeechIds(purpose: SpeechPurpose): string[] {
  return speechModels.filter((model) => model.purpose === purpose).map(({ id }) => id);
}
