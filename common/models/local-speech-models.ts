import type { ModelDownload } from './model-download.ts';
import { modelArchive } from './model-download.ts';

export type SpeechPurpose = 'stt' | 'tts' | 'vad' | 'tagging';

export const speechModelTiers = ['tiny', 'small', 'medium'] as const;

export interface LocalSpeechModel {
  id: string;
  purpose: SpeechPurpose;
  tier: (typeof speechModelTiers)[number];
  kind: 'nemo-transducer' | 'canary' | 'supertonic' | 'silero-vad' | 'smart-turn' | 'ced';
  label: string;
  publisher: string;
  note: string;
  languages: string[];
  /** The languages for which it is the first recommendation. */
  prefer?: string[];
  licence: string;
  licenceUrl: string;
  /** What its folder holds once it is installed. */
  files: [string, ...string[]];
  download: ModelDownload;
  sizeMb: number;
  ramMb: number;
  /** It tells when each word was said. */
  timestamps?: true;
}

const ccBy = { licence: 'CC-BY-4.0', licenceUrl: 'https://creativecommons.org/licenses/by/4.0/' };

/** The models with which this PC hears and speaks without any account. */
export const speechModels: readonly LocalSpeechModel[] = [
  {
    id: 'fastconformer-de-int8',
    purpose: 'stt',
    tier: 'tiny',
    kind: 'nemo-transducer',
    label: 'FastConformer German',
    publisher: 'NVIDIA',
    note: 'German only, with punctuation and capitals; small, quick and the most accurate for German.',
    languages: ['de'],
    prefer: ['de'],
    ...ccBy,
    files: ['encoder.int8.onnx', 'decoder.int8.onnx', 'joiner.int8.onnx', 'tokens.txt'],
    download: modelArchive(
      'asr-models',
      'sherpa-onnx-nemo-transducer-stt_de_fastconformer_hybrid_large_pc-int8',
      '73b3cce9f94a19fc04bc54b55abd576b622e3925a84ddd554a95e5984bc11677',
      108_124_747,
    ),
    timestamps: true,
    sizeMb: 140,
    ramMb: 450,
  },
  {
    id: 'canary-180m-flash-int8',
    purpose: 'stt',
    tier: 'tiny',
    kind: 'canary',
    label: 'Canary 180M Flash',
    publisher: 'NVIDIA',
    note: 'English, German, Spanish and French with punctuation; small and quick.',
    languages: ['en', 'de', 'es', 'fr'],
    prefer: ['en'],
    ...ccBy,
    files: ['encoder.int8.onnx', 'decoder.int8.onnx', 'tokens.txt'],
    download: modelArchive(
      'asr-models',
      'sherpa-onnx-nemo-canary-180m-flash-en-es-de-fr-int8',
      '7a38ed8b13f014ad632b09ff8d22e0c6f1359dd046af9235d281dfae841b9ab9',
      153_692_328,
    ),
    sizeMb: 200,
    ramMb: 500,
  },
  {
    id: 'parakeet-tdt-0.6b-v3-int8',
    purpose: 'stt',
    tier: 'small',
    kind: 'nemo-transducer',
    label: 'Parakeet TDT 0.6B v3',
    publisher: 'NVIDIA',
    note: '25 European languages with word timing; more accurate, needs more memory.',
    languages: 'bg cs da de el en es et fi fr hr hu it lt lv mt nl pl pt ro ru sk sl sv uk'.split(' '),
    ...ccBy,
    files: ['encoder.int8.onnx', 'decoder.int8.onnx', 'joiner.int8.onnx', 'tokens.txt'],
    download: modelArchive(
      'asr-models',
      'sherpa-onnx-nemo-parakeet-tdt-0.6b-v3-int8',
      '5793d0fd397c5778d2cf2126994d58e9d56b1be7c04d13c7a15bb1b4eafb16bf',
      487_170_055,
    ),
    timestamps: true,
    sizeMb: 650,
    ramMb: 1100,
  },
  {
    id: 'supertonic-3-int8',
    purpose: 'tts',
    tier: 'tiny',
    kind: 'supertonic',
    label: 'Supertonic 3',
    publisher: 'Supertone',
    note: '31 languages including German, ten preset voices.',
    languages: 'ar bg cs da de el en es et fi fr hi hr hu id it ja ko lt lv nl pl pt ro ru sk sl sv tr uk vi'.split(
      ' ',
    ),
    licence: 'OpenRAIL-M',
    licenceUrl: 'https://huggingface.co/Supertone/supertonic-3/blob/main/LICENSE',
    files: [
      'duration_predictor.int8.onnx',
      'text_encoder.int8.onnx',
      'vector_estimator.int8.onnx',
      'vocoder.int8.onnx',
      'tts.json',
      'unicode_indexer.bin',
      'voice.bin',
    ],
    download: modelArchive(
      'tts-models',
      'sherpa-onnx-supertonic-3-tts-int8-2026-05-11',
      '82fa96f91c4ef8abaae3a14a3f4153facf88bed821d1f7331cec2700f432c427',
      128_774_318,
    ),
    sizeMb: 140,
    ramMb: 350,
  },
];

export function localSpeechIds(purpose: SpeechPurpose): string[] {
  return speechModels.filter((model) => model.purpose === purpose).map(({ id }) => id);
}
