import { join } from 'node:path';
import { clamp } from '../../../../common/clamp.ts';
import type { LocalSpeechModel } from '../../../../common/models/local-speech-models.ts';
import { audioLimits } from '../../../../common/sound/pcm.ts';

const { sampleRate } = audioLimits;

export function speechThreads(cpuCores: number): number {
  return clamp(Math.floor(cpuCores / 2), 1, 4);
}

const onCpu = (numThreads: number) => ({ numThreads, provider: 'cpu', debug: 0 });

export function recognizerSettings(model: LocalSpeechModel, folder: string, threads: number, language: string) {
  const [encoder, decoder, joiner] = ['encoder', 'decoder', 'joiner'].map((name) => join(folder, `${name}.int8.onnx`));
  const network =
    model.kind === 'canary'
      ? { canary: { encoder, decoder, srcLang: language, tgtLang: language, usePnc: 1 } }
      : { transducer: { encoder, decoder, joiner }, modelType: 'nemo_transducer' };
  return {
    featConfig: { sampleRate, featureDim: 80 },
    modelConfig: { ...network, tokens: join(folder, 'tokens.txt'), ...onCpu(threads) },
  };
}

export function voiceSettings(folder: string, threads: number) {
  const supertonic = {
    durationPredictor: join(folder, 'duration_predictor.int8.onnx'),
    textEncoder: join(folder, 'text_encoder.int8.onnx'),
    vectorEstimator: join(folder, 'vector_estimator.int8.onnx'),
    vocoder: join(folder, 'vocoder.int8.onnx'),
    ttsJson: join(folder, 'tts.json'),
    unicodeIndexer: join(folder, 'unicode_indexer.bin'),
    voiceStyle: join(folder, 'voice.bin'),
  };
  return { model: { supertonic, ...onCpu(threads) }, maxNumSentences: 1 };
}

export function detectorSettings(file: string) {
  const sileroVad = {
    model: file,
    threshold: 0.5,
    minSilenceDuration: 0.4,
    minSpeechDuration: 0.2,
    windowSize: 512,
    maxSpeechDuration: 20,
  };
  return { sileroVad, sampleRate, ...onCpu(1) };
}

export function taggerSettings(folder: string, threads: number) {
  return {
    model: { ced: join(folder, 'model.int8.onnx'), ...onCpu(threads) },
    labels: join(folder, 'class_labels_indices.csv'),
    topK: 5,
  };
}
