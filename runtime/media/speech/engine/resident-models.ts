import { errorText, OstrelError, throwUnavailable } from '../../../../common/errors.ts';
import type { LocalSpeechModel } from '../../../../common/models/local-speech-models.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { speechModelDir } from '../../../../machine/files/speech-model-places.ts';
import type { Services } from '../../../services.ts';
import { isSpeechModelInstalled } from '../install/installed-model.ts';
import { discardIfDamaged } from '../install/model-damage.ts';
import type { EngineLoader } from './engine-loader.ts';
import type { EngineProcess } from './engine-process.ts';
import { recognizerSettings, speechThreads, voiceSettings } from './engine-settings.ts';
import { ModelSlot } from './model-slot.ts';
import type { SpeechParts } from './speech-parts.ts';

const idleMs = 5 * minuteMs;
const alwaysLoadsUpToMb = 600;

/** The recognizers and voices in memory, each in an engine process of its own. */
export class ResidentModels {
  readonly #slots = new Map<string, ModelSlot>();

  constructor(
    private readonly services: Pick<Services, 'paths' | 'log'>,
    private readonly loader: EngineLoader,
    private readonly parts: SpeechParts,
  ) {}

  /** Holds the model while the work lasts. The work's jobs wait in the model's queue. */
  use<Result>(
    model: LocalSpeechModel,
    language: string,
    work: (queue: <Answer>(job: (engine: EngineProcess) => Promise<Answer>) => Promise<Answer>) => Promise<Result>,
  ): Promise<Result> {
    const slot = this.slotOf(model);
    const unloaded = () => throwUnavailable(`${model.label} was unloaded. Try again.`);
    return slot.use(
      () => this.#load(model, language),
      (engine) => work((job) => slot.queue.run(() => (engine.ended ? unloaded() : job(engine)))),
    );
  }

  slotOf({ id }: LocalSpeechModel): ModelSlot {
    const unloadedIdle = () => this.services.log.info('local speech model unloaded (idle)', { model: id });
    const slot = this.#slots.get(id) ?? new ModelSlot({ idleMs, timers: this.parts.timers, unloadedIdle });
    this.#slots.set(id, slot);
    return slot;
  }

  async #load(model: LocalSpeechModel, language: string): Promise<EngineProcess> {
    const { paths, log } = this.services;
    const { id, label, purpose } = model;
    if (!isSpeechModelInstalled(paths.data, model)) {
      throwUnavailable(`${label} is not downloaded on this PC (Settings › Models).`);
    }
    const startedAt = performance.now();
    const { engine } = await this.loader.loadSpeechEngine();
    const [folder, threads] = [speechModelDir(paths.data, model), speechThreads(this.parts.hardware().cpuCores)];
    try {
      await this.#makeRoom(model);
      if (purpose === 'tts') await engine.call('loadVoice', voiceSettings(folder, threads));
      else await engine.call('loadRecognizer', recognizerSettings(model, folder, threads, language));
    } catch (error) {
      await engine.stop();
      if (error instanceof OstrelError) throw error;
      log.warn('local speech model failed to load', { model: id, error: errorText(error) });
      await discardIfDamaged(this.services, model);
      throwUnavailable(`${label} could not be loaded. Download it again (Settings › Models).`);
    }
    log.info('local speech model loaded', { model: id, ms: Math.round(performance.now() - startedAt), threads });
    return engine;
  }

  async #makeRoom({ label, ramMb }: LocalSpeechModel): Promise<void> {
    if (this.parts.hardware().freeRamMb >= ramMb) return;
    await Promise.all(Array.from(this.#slots.values(), (slot) => slot.unload()));
    const { freeRamMb } = this.parts.hardware();
    if (ramMb <= alwaysLoadsUpToMb || freeRamMb >= ramMb / 4) return;
    throw new OstrelError(
      'unavailable',
      `Not enough free memory for ${label}: it needs about ${ramMb} MB, ${freeRamMb} MB are free. Close some programs or choose a smaller model (Settings › Models).`,
      { details: { memory: true } },
    );
  }
}
