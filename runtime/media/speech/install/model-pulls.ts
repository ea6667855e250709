import { errorText, OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { endOfTurnModel, localSpeechModel, turnModels } from '../../../../common/models/helper-speech-models.ts';
import type { LocalSpeechModel } from '../../../../common/models/local-speech-models.ts';
import type { SpeechPull } from '../../../../common/records/hearing.ts';
import { SharedWork } from '../../../../common/shared-work.ts';
import type { Services } from '../../../services.ts';
import type { InstallOptions } from './install-options.ts';
import { installSpeechModel } from './install-speech-model.ts';
import { isSpeechModelInstalled } from './installed-model.ts';

export interface PullOptions {
  /** The system started the download, not the person. */
  auto?: boolean;
  /** Whether the model becomes the chosen one; by default it does. Asked when the download has ended. */
  choose?(): boolean;
}

export const choiceKeys = { stt: 'localStt', tts: 'localTts' } as const;

/** Downloads of models with their companions, which pages follow by `voice.pull`. */
export class ModelPulls {
  readonly #pulls = new SharedWork<void>();
  /** Everyone who waits for a model: the person's wish to use it counts also when the system began its download. */
  readonly #askers = new Set<PullOptions & { id: string }>();
  readonly #stopping = new AbortController();

  constructor(
    private readonly services: Services,
    private readonly installer = installSpeechModel,
  ) {}

  async pull(id: string, options: PullOptions = {}): Promise<void> {
    const model = localSpeechModel(id);
    if (!model || model.purpose === 'vad') throwBadRequest(`Unknown local speech model: ${id}.`);
    const asker = { ...options, id: model.id };
    this.#askers.add(asker);
    await this.#pulls.run(model.id, () => this.#pull(model, !!options.auto)).finally(() => this.#askers.delete(asker));
  }

  /** Fetches the models with which pages hear speech and its end, without a word to anybody. */
  async ensureTurn(): Promise<void> {
    for (const model of this.missingTurnModels()) {
      await this.#install(model).then(
        () => this.services.log.info('local speech model installed', { model: model.id, auto: true }),
        (error) => this.#logFailure(model, error),
      );
    }
  }

  missingTurnModels(): LocalSpeechModel[] {
    return turnModels.filter((model) => !isSpeechModelInstalled(this.services.paths.data, model));
  }

  stop(): void {
    this.#stopping.abort();
  }

  async #pull(model: LocalSpeechModel, auto: boolean): Promise<void> {
    const { bus, log } = this.services;
    const items = [...(model.purpose === 'stt' ? this.missingTurnModels() : []), model];
    const total = items.reduce((sum, { download }) => sum + download.bytes, 0);
    const report = (state: SpeechPull['state'], done: number, error?: string) =>
      bus.emit('voice.pull', { id: model.id, state, done, total, ...(error && { error }), ...(auto && { auto }) });
    let finished = 0;
    report('downloading', 0);
    try {
      for (const item of items) {
        // A failure names what was asked for, not a companion that nobody has heard of.
        await this.#install({ ...item, label: model.label }, (phase, done) =>
          report(item === model ? phase : 'downloading', finished + done),
        ).catch((error) => {
          if (item !== endOfTurnModel) throw error;
          this.#logFailure(item, error);
        });
        finished += item.download.bytes;
      }
      this.#choose(model);
    } catch (error) {
      this.#logFailure(model, error);
      const failure =
        error instanceof OstrelError
          ? error
          : new OstrelError('unavailable', `${model.label} could not be downloaded.`);
      report('failed', finished, failure.message);
      throw failure;
    }
    log.info('local speech model installed', { model: model.id, auto });
    report('done', total);
  }

  #choose({ id, purpose }: LocalSpeechModel): void {
    if (purpose !== 'stt' && purpose !== 'tts') return;
    const isWanted = [...this.#askers].some((asker) => asker.id === id && (asker.choose?.() ?? true));
    if (isWanted) this.services.settings.update({ voice: { [choiceKeys[purpose]]: id } });
  }

  #install(model: LocalSpeechModel, progress?: InstallOptions['progress']): Promise<void> {
    const { paths, outside, clock } = this.services;
    return this.installer(model, { dataDir: paths.data, outside, clock, progress, signal: this.#stopping.signal });
  }

  #logFailure({ id }: LocalSpeechModel, error: unknown): void {
    this.services.log.warn('local speech download failed', { model: id, error: errorText(error) });
  }
}
