import type { InferenceSession, TypedTensor } from 'onnxruntime-web/wasm';
import { turnModels } from '../../../../common/models/helper-speech-models.ts';
import { audioLimits } from '../../../../common/sound/pcm.ts';
import { hostedShell } from '../../foundation/hosts.ts';
import { whisperFeatures } from './whisper-features.ts';

/** How sure the models are, from 0 to 1. One that did not load is missing. */
export interface TurnModels {
  /** That somebody speaks in these 512 samples, which follow those of the call before. */
  speech?(frame: Float32Array): Promise<number>;
  /** That whoever said this has finished. */
  finished?(utterance: Float32Array): Promise<number>;
}

type Runner = typeof import('onnxruntime-web/wasm');

const folder = '/turn/';
const [speechFile = '', finishedFile = ''] = turnModels.map(({ files }) => files[0]);
const sessions = new Map<string, Promise<InferenceSession>>();

/** The runtime serves the models' files once they are downloaded; without either, this fails. */
export async function loadTurnModels(): Promise<TurnModels> {
  if (hostedShell) throw new Error('The iPhone web app cannot run WebAssembly models.');
  const runner = await import('onnxruntime-web/wasm');
  Object.assign(runner.env.wasm, { numThreads: 1, wasmPaths: folder });
  const open = (file: string) =>
    cachedSession(file, () => runner.InferenceSession.create(`${folder}${file}`, { executionProviders: ['wasm'] }));
  const [speech, finished] = await Promise.allSettled([open(speechFile), open(finishedFile)]);
  if (speech.status === 'rejected' && finished.status === 'rejected') throw speech.reason;
  return {
    ...(speech.status === 'fulfilled' && { speech: speechRating(runner, speech.value) }),
    ...(finished.status === 'fulfilled' && { finished: finishedRating(runner, finished.value) }),
  };
}

/** One for the whole page. A failure is forgotten, so that the next call tries again. */
export function cachedSession(key: string, make: () => Promise<InferenceSession>): Promise<InferenceSession> {
  const session = sessions.get(key) ?? make();
  if (!sessions.has(key)) {
    sessions.set(key, session);
    session.catch(() => sessions.get(key) === session && sessions.delete(key));
  }
  return session;
}

function speechRating({ Tensor }: Runner, session: InferenceSession): TurnModels['speech'] {
  const rate = new Tensor('int64', BigInt64Array.of(BigInt(audioLimits.sampleRate)), [1]);
  const [audioName = '', ...stateNames] = session.inputNames.filter((name) => name !== 'sr');
  const [ratingName = '', ...newStateNames] = session.outputNames;
  const silence = new Tensor('float32', new Float32Array(128), [2, 1, 64]);
  let states = stateNames.map((): TypedTensor<'float32'> => silence);
  return async (frame) => {
    const result = await session.run({
      [audioName]: new Tensor('float32', frame, [1, frame.length]),
      ...(session.inputNames.includes('sr') && { sr: rate }),
      ...Object.fromEntries(stateNames.map((name, at) => [name, states[at] ?? silence])),
    });
    states = newStateNames.map((name) => result[name] as TypedTensor<'float32'>);
    return Number(result[ratingName]?.data[0]);
  };
}

function finishedRating({ Tensor }: Runner, session: InferenceSession): TurnModels['finished'] {
  const [input = ''] = session.inputNames;
  const [output = ''] = session.outputNames;
  return async (utterance) => {
    const features = new Tensor('float32', whisperFeatures(utterance), [1, 80, 800]);
    return Number((await session.run({ [input]: features }))[output]?.data[0]);
  };
}
