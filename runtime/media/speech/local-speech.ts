import { existsSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { languageCode, languageHint } from '../../../common/dictation/language-hint.ts';
import { errorText, OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import { localSpeechModel } from '../../../common/models/helper-speech-models.ts';
import { type LocalSpeechModel, speechModels } from '../../../common/models/local-speech-models.ts';
import { type SpeechModelOffer, speechModelOffers } from '../../../common/models/speech-model-offers.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { Hearing, LocalSpeechModels, SpokenAudio } from '../../../common/records/hearing.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { pcm16Bytes } from '../../../common/sound/pcm.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { languageName } from '../../../common/text/language-name.ts';
import { textLanguage } from '../../../common/text/text-language.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { speechModelsDir } from '../../../machine/files/speech-model-places.ts';
import type { Services } from '../../services.ts';
import { systemLocale } from '../../storage/settings/system-locale.ts';
import { rawAudioKind } from '../audio/audio-kind.ts';
import { type DecodedAudio, decodeRecording } from '../audio/decode-recording.ts';
import { resampleInTurns } from '../audio/resample.ts';
import { LocalSpeechEngine } from './engine/local-speech-engine.ts';
import { realSpeechParts, type SpeechParts } from './engine/speech-parts.ts';
import { installBytes, isSpeechModelInstalled } from './install/installed-model.ts';
import { choiceKeys, ModelPulls, type PullOptions } from './install/model-pulls.ts';
import { isVoiceRemoved } from './install/remove-speech-model.ts';
import { SoundTagger } from './tags/sound-tagger.ts';
import { speakerOf } from './voice/speaker-of.ts';

export type SpeakRequest = ParamsOf<'voice.speak'> & { signal?: AbortSignal };

const speakLimits = { characters: 2000, atOnce: 4, sampleRate: 24_000 };
const spareBytesForVoice = 3e9;

/** Hearing and speaking on this PC, without any account. Nothing of the engine is loaded before its first use. */
export class LocalSpeech {
  readonly engine: LocalSpeechEngine;
  readonly pulls: ModelPulls;
  readonly tagger: SoundTagger;
  readonly #parts: SpeechParts;
  readonly #fetchedVoices = new Set<string>();
  #speaking = 0;

  constructor(
    private readonly services: Services,
    parts: Partial<SpeechParts> = {},
  ) {
    this.#parts = { ...realSpeechParts, ...parts };
    this.engine = new LocalSpeechEngine(services, this.#parts);
    this.pulls = new ModelPulls(services, this.#parts.installer);
    this.tagger = new SoundTagger(services, this.engine.loader, this.pulls, this.#parts);
  }

  installed(model: LocalSpeechModel): boolean {
    return isSpeechModelInstalled(this.services.paths.data, model);
  }

  runsHere(): boolean {
    return this.engine.loader.runsHere();
  }

  /** The chosen speech-to-text model, when it is downloaded. */
  sttModel(): LocalSpeechModel | undefined {
    return this.#chosenAndInstalled('stt');
  }

  ttsModel(): LocalSpeechModel | undefined {
    return this.#chosenAndInstalled('tts');
  }

  anyVoice(): LocalSpeechModel | undefined {
    return speechModels.find((model) => model.purpose === 'tts' && this.installed(model));
  }

  speechLanguage(): string {
    return speechLanguageOf(this.services.settings.get().profile.language, this.#locale());
  }

  offers(): SpeechModelOffer[] {
    return speechModelOffers(this.#parts.hardware(), this.speechLanguage(), (model) => this.installed(model));
  }

  async models(): Promise<LocalSpeechModels> {
    const engine = await this.engine.loader.check().then(
      () => ({ ready: true }),
      (error) => ({ ready: false, error: errorText(error) }),
    );
    return { models: this.offers(), engine };
  }

  async pull(modelId: string, options?: PullOptions): Promise<{ ok: true }> {
    await this.pulls.pull(modelId, options);
    return { ok: true };
  }

  /** On the disk of the models, whose folder a fresh PC does not have yet. */
  freeBytes(): number | undefined {
    const { data } = this.services.paths;
    return attempt(() => this.#parts.freeBytes(existsSync(speechModelsDir(data)) ? speechModelsDir(data) : data));
  }

  /** Downloads a voice unasked, once in a run of the runtime. With `again`, a failed try does not count. */
  async fetchVoice({ again = false } = {}): Promise<void> {
    const recommended = () =>
      this.offers().find(({ purpose, recommended, fit }) => purpose === 'tts' && recommended && fit !== 'too-big');
    const voice = this.#chosen('tts') ?? (isVoiceRemoved(this.services) ? undefined : recommended());
    if (!voice || this.installed(voice) || this.#fetchedVoices.has(voice.id)) return;
    this.#fetchedVoices.add(voice.id);
    if (!(await this.models()).engine.ready) return;
    const free = this.freeBytes();
    if (free === undefined || free < installBytes(voice) + spareBytesForVoice) {
      return this.services.log.info('local voice not fetched: disk low or unknown', { model: voice.id, free });
    }
    await this.pull(voice.id, { auto: true, choose: () => false }).catch(() => {
      if (again) this.#fetchedVoices.delete(voice.id);
    });
  }

  async warmHearing(): Promise<void> {
    const model = this.sttModel();
    if (model) await this.engine.warm(model, this.#languageFor(model));
  }

  async hear(request: LocalHearing): Promise<Pick<Hearing, 'text' | 'segments' | 'words' | 'partial'>> {
    const model =
      this.sttModel() ?? throwUnavailable('No local speech model is downloaded on this PC (Settings › Models).');
    const audio = await recordingToHear(this.services, request);
    const { text, segments, words } = await this.engine.transcribe(
      model,
      audio,
      this.#languageFor(model, request.language),
    );
    const heardMs = Math.round((audio.samples.length / audio.sampleRate) * secondMs);
    return {
      text,
      ...(request.dictation && segments.length > 0 && { segments }),
      ...(request.dictation && words.length > 0 && { words }),
      ...(audio.partial && { partial: { heardMs, durationMs: audio.durationMs } }),
    };
  }

  async speak({ text, voice, language, signal, ...rest }: SpeakRequest): Promise<SpokenAudio> {
    rest satisfies NothingElse;
    if (!this.ttsModel()) void this.fetchVoice().catch(() => {});
    const model =
      this.ttsModel() ??
      this.anyVoice() ??
      throwUnavailable('No local voice is downloaded on this PC (Settings › Models).');
    const line = oneLine(text);
    if (!line) return { audio: '', sampleRate: 0, durationMs: 0 };
    const own = textLanguage(line);
    if (own && !model.languages.includes(own)) throwUnavailable(`The local voice speaks no ${languageName(own)}.`);
    if (line.length > speakLimits.characters) throwBadRequest('One spoken line holds at most 2000 characters.');
    if (this.#speaking >= speakLimits.atOnce) {
      throw new OstrelError('conflict', 'The local voice is busy. Try again in a moment.');
    }
    this.#speaking++;
    try {
      const steps = this.services.settings.get().voice.localTtsSteps === 3 ? 3 : 6;
      const options = { sid: Number(speakerOf(voice)), steps, language: this.#languageFor(model, language), signal };
      const spoken = await this.engine.synthesize(model, line, options);
      const givenRate = spoken.sampleRate || speakLimits.sampleRate;
      const sampleRate = Math.min(givenRate, speakLimits.sampleRate);
      const samples = await resampleInTurns({ ...spoken, sampleRate: givenRate }, sampleRate);
      const durationMs = Math.round((samples.length / sampleRate) * secondMs);
      return { audio: Buffer.from(pcm16Bytes(samples)).toString('base64'), sampleRate, durationMs };
    } finally {
      this.#speaking--;
    }
  }

  stop(): Promise<void> {
    this.pulls.stop();
    return this.engine.loader.stop();
  }

  #chosen(purpose: 'stt' | 'tts'): LocalSpeechModel | undefined {
    return localSpeechModel(this.services.settings.get().voice[choiceKeys[purpose]], purpose);
  }

  #chosenAndInstalled(purpose: 'stt' | 'tts'): LocalSpeechModel | undefined {
    const model = this.#chosen(purpose);
    return model && this.installed(model) ? model : undefined;
  }

  #languageFor(model: LocalSpeechModel, asked?: string): string {
    return pickSpeechLanguage(model, [asked, this.services.settings.get().profile.language], this.#locale());
  }

  #locale(): string {
    return systemLocale(this.services.outside.env).locale;
  }
}

const largeBytes = 32 * mebibyte;

interface LocalHearing {
  fileId: string;
  mime: string;
  name: string;
  language?: string;
  dictation?: boolean;
}

/** The first 20 minutes of a stored recording. */
async function recordingToHear(services: Services, { fileId, mime, name }: LocalHearing): Promise<DecodedAudio> {
  try {
    return await decodeRecording(services, fileId);
  } catch (error) {
    if (!(error instanceof OstrelError)) {
      services.log.warn('host audio decode failed', { error: errorText(error) });
      throwUnavailable('This recording could not be decoded on this PC.');
    }
    const isOwnRecording = rawAudioKind(mime, name) && (services.files.get(fileId)?.size ?? 0) <= largeBytes;
    if (error.code !== 'bad_request' || !isOwnRecording) throw error;
    throwBadRequest('This recording could not be read as WAV audio. Record again.');
  }
}

/** English in a profile on a PC of another language is most often a default that nobody chose. */
function speechLanguageOf(profileLanguage: string | undefined, locale: string | undefined): string {
  return languageHint(profileLanguage, locale) ?? languageCode(locale) ?? 'en';
}

/** The language in which a model works. */
export function pickSpeechLanguage(
  { purpose, languages }: LocalSpeechModel,
  hints: (string | undefined)[],
  locale: string | undefined,
): string {
  const hinted = hints.flatMap((hint) => languageCode(hint) ?? []);
  const system = languageCode(locale) ?? '';
  const wanted = purpose === 'stt' && hinted[0] === 'en' ? [system, ...hinted] : [...hinted, system];
  return wanted.find((code) => languages.includes(code)) ?? languages[0] ?? 'en';
}
