import { errorText, OstrelError, throwBadRequest, throwUnavailable } from '../../../../common/errors.ts';
import type { LocalSpeechModel } from '../../../../common/models/local-speech-models.ts';
import type { TimedText } from '../../../../common/records/hearing.ts';
import { audioLimits, type Sound } from '../../../../common/sound/pcm.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { resampleInTurns } from '../../audio/resample.ts';
import { discardIfDamaged } from '../install/model-damage.ts';
import { EngineLoader } from './engine-loader.ts';
import type { EngineProcess, Recognition, SampleSpan } from './engine-process.ts';
import { ResidentModels } from './resident-models.ts';
import type { SpeechParts } from './speech-parts.ts';
import { groupSpeech, quietPieces } from './utterances.ts';
import { VoiceActivity } from './voice-activity.ts';

interface Transcription {
  text: string;
  segments: TimedText[];
  words: TimedWord[];
}

interface VoiceOptions {
  /** The speaker's number. */
  sid: number;
  speed?: number;
  steps?: number;
  language: string;
  signal?: AbortSignal;
}

const { sampleRate } = audioLimits;
const leastSamples = sampleRate / 10;
const tryAgain = 'Try again, or download the model again (Settings › Models).';

/** Hears and speaks with the installed models. */
export class LocalSpeechEngine {
  readonly loader: EngineLoader;
  readonly #residents: ResidentModels;
  readonly #activity: VoiceActivity;

  constructor(
    private readonly services: Services,
    parts: SpeechParts,
  ) {
    this.loader = new EngineLoader(services, parts.timers);
    this.#residents = new ResidentModels(services, this.loader, parts);
    this.#activity = new VoiceActivity(services, this.loader, parts.vadModel, this.#residents.slotOf(parts.vadModel));
  }

  /** Loads a model ahead of its first job. */
  async warm(model: LocalSpeechModel, language: string): Promise<void> {
    await this.#residents.use(model, language, async () => {});
    if (model.purpose === 'stt') await this.#activity.speechIn(new Float32Array());
  }

  unload(model: LocalSpeechModel): Promise<void> {
    return this.#residents.slotOf(model).unload();
  }

  async transcribe(model: LocalSpeechModel, sound: Sound, language: string): Promise<Transcription> {
    if (model.purpose !== 'stt') throwBadRequest(`${model.label} is no speech-to-text model.`);
    const samples = await resampleInTurns(sound, sampleRate);
    const utterances = await this.#utterances(model, samples);
    const [segments, words]: [TimedText[], TimedWord[]] = [[], []];
    if (utterances.length === 0) return { text: '', segments, words };

    const decodeAll = async (engine: EngineProcess) => {
      for (const { start, end } of utterances) {
        const recognition = await engine.call('decode', { samples: samples.subarray(start, end), language });
        const text = tidyTranscript(recognition.text, language);
        if (!text) continue;
        segments.push({ text, start: start / sampleRate, end: end / sampleRate });
        words.push(...wordTimes(recognition, start / sampleRate));
      }
    };
    await this.#residents
      .use(model, language, (queue) => queue(decodeAll))
      .catch((error) => this.#fail(model, error, 'transcribe', 'this recording'));
    return { text: segments.map(({ text }) => text).join(' '), segments, words };
  }

  async synthesize(model: LocalSpeechModel, text: string, options: VoiceOptions): Promise<Sound> {
    const { sid, speed = 1, steps = 6, language, signal } = options;
    const refuseStopped = () => {
      if (signal?.aborted) throw new OstrelError('cancelled', 'Speaking stopped.');
    };
    refuseStopped();
    if (model.purpose !== 'tts') throwBadRequest(`${model.label} is no text-to-speech model.`);
    const spoken: Sound[] = [];
    await this.#residents
      .use(model, language, async (queue) => {
        for (const line of speechLines(text)) {
          await queue(async (engine) => {
            refuseStopped();
            spoken.push(await engine.call('generate', { text: line, sid, speed, steps, language }));
          });
        }
      })
      .catch((error) => this.#fail(model, error, 'speak', 'this text'));
    return { samples: joinSamples(spoken), sampleRate: spoken.at(-1)?.sampleRate ?? 0 };
  }

  async #utterances({ kind }: LocalSpeechModel, samples: Float32Array): Promise<SampleSpan[]> {
    if (samples.length < leastSamples) return [];
    const speech = await this.#activity.speechIn(samples);
    return speech ? groupSpeech(speech, samples.length, kind === 'canary' ? 0 : 0.3) : quietPieces(samples);
  }

  async #fail(model: LocalSpeechModel, error: unknown, verb: string, what: string): Promise<never> {
    const { id, label } = model;
    if (error instanceof OstrelError) throw error;
    this.services.log.warn(`local speech model failed to ${verb}`, { model: id, error: errorText(error) });
    if (await discardIfDamaged(this.services, model)) await this.unload(model);
    throwUnavailable(`${label} could not ${verb} ${what}. ${tryAgain}`);
  }
}

function joinSamples(sounds: Sound[]): Float32Array {
  const joined = new Float32Array(sounds.reduce((sum, { samples }) => sum + samples.length, 0));
  let at = 0;
  for (const { samples } of sounds) {
    joined.set(samples, at);
    at += samples.length;
  }
  return joined;
}

const usualTokenSeconds = 0.08;

type TimedWord = TimedText & { confidence?: number };

/** A word is as sure as its least sure token. */
export function wordTimes(recognition: Recognition, offset: number): TimedWord[] {
  const { tokens = [], timestamps = [], durations = [], ys_log_probs: logProbs = [] } = recognition;
  if (tokens.length !== timestamps.length) return [];
  const words: TimedWord[] = [];
  for (const [at, token] of tokens.entries()) {
    const start = offset + (timestamps[at] ?? 0);
    const text = token.replaceAll('▁', ' ');
    const word: TimedWord = (!text.startsWith(' ') && words.pop()) || { text: '', start, end: start };
    const [duration = 0, logProb] = [durations[at], logProbs[at]];
    word.text += text;
    word.end = start + (duration > 0 ? duration : usualTokenSeconds);
    if (logProb !== undefined) word.confidence = Math.min(word.confidence ?? Infinity, Math.exp(logProb));
    words.push(word);
  }
  return words.map((word) => ({ ...word, text: word.text.trim() })).filter(({ text }) => text);
}

/** French keeps its blank before "!", "?", ";" and ":". */
function tidyTranscript(text: string, language: string): string {
  return oneLine(text).replace(language === 'fr' ? / (?=[.,])/g : / (?=[.,!?;:])/g, '');
}

/** Whole sentences, joined into lines that the voice takes at once. */
export function speechLines(text: string, longest = 300): string[] {
  const lines: string[] = [];
  let line = '';
  const endLine = () => {
    if (line) lines.push(line);
    line = '';
  };
  for (let sentence of text.trim().split(/(?<=[.!?…])\s+/)) {
    while (sentence.length > longest) {
      const blank = sentence.lastIndexOf(' ', longest);
      const cut = blank > longest / 2 ? blank : longest;
      endLine();
      lines.push(sentence.slice(0, cut).trim());
      sentence = sentence.slice(cut).trim();
    }
    if (line.length + 1 + sentence.length > longest) endLine();
    line = `${line} ${sentence}`.trim();
  }
  endLine();
  return lines.length > 0 ? lines : [text];
}
