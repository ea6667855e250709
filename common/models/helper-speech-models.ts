import type { LocalSpeechModel, SpeechPurpose } from './local-speech-models.ts';
import { speechModels } from './local-speech-models.ts';
import { modelArchive } from './model-download.ts';

export const vadModel: LocalSpeechModel = {
  id: 'silero-vad',
  purpose: 'vad',
  tier: 'tiny',
  kind: 'silero-vad',
  label: 'Silero VAD',
  publisher: 'Silero',
  note: 'Voice activity detection.',
  languages: [],
  licence: 'MIT',
  licenceUrl: 'https://opensource.org/license/mit',
  files: ['silero_vad.onnx'],
  download: {
    site: 'speechModels',
    path: 'asr-models/silero_vad.onnx',
    sha256: '9e2449e1087496d8d4caba907f23e0bd3f78d91fa552479bb9c23ac09cbb1fd6',
    bytes: 643_854,
    format: 'file',
  },
  sizeMb: 1,
  ramMb: 30,
};

export const endOfTurnModel: LocalSpeechModel = {
  id: 'smart-turn-v3.2-cpu',
  purpose: 'vad',
  tier: 'tiny',
  kind: 'smart-turn',
  label: 'Smart Turn v3.2',
  publisher: 'Pipecat',
  note: 'End of turn: whether a spoken line is finished.',
  languages: [],
  licence: 'BSD-2-Clause',
  licenceUrl: 'https://opensource.org/license/bsd-2-clause',
  files: ['smart-turn-v3.2-cpu.onnx'],
  download: {
    site: 'modelHub',
    path: 'pipecat-ai/smart-turn-v3/resolve/f766f81d3cfdf7737ac64aad813d91bbfd56bf93/smart-turn-v3.2-cpu.onnx',
    sha256: '2bb026316b14a660486a75b1733cd3fbab8c2fd0314dc9af7be49f8cca967e4f',
    bytes: 8_679_182,
    format: 'file',
  },
  sizeMb: 9,
  ramMb: 40,
};

export const soundModel: LocalSpeechModel = {
  id: 'ced-mini',
  purpose: 'tagging',
  tier: 'tiny',
  kind: 'ced',
  label: 'CED Mini',
  publisher: 'Xiaomi (mispeech)',
  note: 'Recognises sounds (music, voices, animals, alarms, traffic …) and when they occur.',
  languages: [],
  licence: 'Apache-2.0',
  licenceUrl: 'https://www.apache.org/licenses/LICENSE-2.0',
  files: ['model.int8.onnx', 'class_labels_indices.csv'],
  download: modelArchive(
    'audio-tagging-models',
    'sherpa-onnx-ced-mini-audio-tagging-2024-04-19',
    'bec8bfa0af2c20ec3a9e7c6dd6c92d0fb6e96d6b25370ebe7a48e7283a60a02c',
    47_658_399,
  ),
  sizeMb: 53,
  ramMb: 80,
};

/** The companions of every speech-to-text model. Pages fetch them too. */
export const turnModels = [vadModel, endOfTurnModel];

export function localSpeechModel(id: string | undefined, purpose?: SpeechPurpose): LocalSpeechModel | undefined {
  return [...turnModels, ...speechModels, soundModel].find(
    (model) => model.id === id?.trim() && (!purpose || model.purpose === purpose),
  );
}
