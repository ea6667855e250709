export type SpeechPurpose = 'stt' | 'tts';

export interface LocalSpeechModel {
  id: string;
  purpose: SpeechPurpose;
  tier: 'tiny' | 'small' | 'medium';
  label: string;
  publisher: string;
  note: string;
  languages: string[];
  /** The languages for which it is the first recommendation. */
  prefer?: string[];
  licence: string;
  downloadMb: number;
  sizeMb: number;
  ramMb: number;
}

/** The models with which this PC hears and speaks without any account. */
export const speechModels: readonly LocalSpeechModel[] = [
  {
    id: 'fastconformer-de-int8',
    purpose: 'stt',
    tier: 'tiny',
    label: 'FastConformer German',
    publisher: 'NVIDIA',
    note: 'German only, with punctuation and capitals; small, quick and the most accurate for German.',
    languages: ['de'],
    prefer: ['de'],
    licence: 'CC-BY-4.0',
    downloadMb: 108,
    sizeMb: 140,
    ramMb: 450,
  },
  {
    id: 'canary-180m-flash-int8',
    purpose: 'stt',
    tier: 'tiny',
    label: 'Canary 180M Flash',
    publisher: 'NVIDIA',
    note: 'English, German, Spanish and French with punctuation; small and quick.',
    languages: ['en', 'de', 'es', 'fr'],
    prefer: ['en'],
    licence: 'CC-BY-4.0',
    downloadMb: 154,
    sizeMb: 200,
    ramMb: 500,
  },
  {
    id: 'parakeet-tdt-0.6b-v3-int8',
    purpose: 'stt',
    tier: 'small',
    label: 'Parakeet TDT 0.6B v3',
    publisher: 'NVIDIA',
    note: '25 European languages with word timing; more accurate, needs more memory.',
    languages: 'bg cs da de el en es et fi fr hr hu it lt lv mt nl pl pt ro ru sk sl sv uk'.split(' '),
    licence: 'CC-BY-4.0',
    downloadMb: 487,
    sizeMb: 650,
    ramMb: 1100,
  },
  {
    id: 'supertonic-3-int8',
    purpose: 'tts',
    tier: 'tiny',
    label: 'Supertonic 3',
    publisher: 'Supertone',
    note: '31 languages including German, ten preset voices.',
    languages: 'ar bg cs da de el en es et fi fr hi hr hu id it ja ko lt lv nl pl pt ro ru sk sl sv tr uk vi'.split(
      ' ',
    ),
    licence: 'OpenRAIL-M',
    downloadMb: 129,
    sizeMb: 140,
    ramMb: 350,
  },
];

export function localSpeechIds(purpose: SpeechPurpose): string[] {
  return speechModels.filter((model) => model.purpose === purpose).map(({ id }) => id);
}
