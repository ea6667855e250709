import { clamp } from '../../../../common/clamp.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../../common/errors.ts';
import { soundModel } from '../../../../common/models/helper-speech-models.ts';
import { SharedWork } from '../../../../common/shared-work.ts';
import { audioLimits } from '../../../../common/sound/pcm.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { speechModelDir } from '../../../../machine/files/speech-model-places.ts';
import type { Services } from '../../../services.ts';
import type { EngineLoader } from '../engine/engine-loader.ts';
import type { EngineProcess, SampleSpan } from '../engine/engine-process.ts';
import { speechThreads, taggerSettings } from '../engine/engine-settings.ts';
import { ModelSlot } from '../engine/model-slot.ts';
import type { SpeechParts } from '../engine/speech-parts.ts';
import { isSpeechModelInstalled } from '../install/installed-model.ts';
import { discardIfDamaged } from '../install/model-damage.ts';
import type { ModelPulls } from '../install/model-pulls.ts';
import { mergeSoundLabels, type SoundCell, type SoundReport } from './sound-labels.ts';

interface TagOptions {
  /** Where the samples begin in their recording. */
  startMs?: number;
  signal?: AbortSignal;
  /** The computing time after which the report ends early. */
  budgetMs?: number;
}

export const taggingStoppedText = 'Stopped before the sounds were recognised.';

const { sampleRate } = audioLimits;
const msOf = (samples: number) => Math.round((samples / sampleRate) * secondMs);

/** Recognises what can be heard in a recording, and when. */
export class SoundTagger {
  readonly #slot: ModelSlot;
  readonly #downloads = new SharedWork<void>();

  constructor(
    private readonly services: Pick<Services, 'paths' | 'log'>,
    private readonly loader: EngineLoader,
    private readonly pulls: ModelPulls,
    private readonly parts: SpeechParts,
  ) {
    const unloadedIdle = () => services.log.info('sound tagger unloaded (idle)');
    this.#slot = new ModelSlot({ idleMs: 30 * secondMs, timers: parts.timers, unloadedIdle });
  }

  get installed(): boolean {
    return isSpeechModelInstalled(this.services.paths.data, soundModel);
  }

  get loaded(): boolean {
    return this.#slot.loaded;
  }

  async ensure(): Promise<void> {
    if (this.installed) return;
    await this.#downloads.run('', async () => {
      await this.pulls.pull(soundModel.id, { auto: true });
      this.services.log.info('sound model installed', { model: soundModel.id });
    });
  }

  tag(samples: Float32Array, options: TagOptions = {}): Promise<SoundReport> {
    const startMs = Math.max(0, options.startMs ?? 0);
    return this.#slot.queue.run(async () => {
      if (samples.length < sampleRate / 10)
        return { startMs, endMs: startMs + msOf(samples.length), labels: [], partial: false };
      return this.#slot.use(
        () => this.#load(),
        (engine) => tagWindows(engine, samples, { ...options, startMs }),
      );
    });
  }

  unload(): void {
    void this.#slot.unload();
  }

  async #load(): Promise<EngineProcess> {
    const { paths, log } = this.services;
    if (!this.installed)
      throwUnavailable(`${soundModel.label}, the local sound model, is not downloaded on this PC yet.`);
    const startedAt = performance.now();
    const { engine, tagsSounds } = await this.loader.loadSpeechEngine();
    const { cpuCores, freeRamMb } = this.parts.hardware();
    const threads = speechThreads(cpuCores);
    try {
      if (!tagsSounds) throwUnavailable('The local speech engine on this PC cannot recognise sounds.');
      await engine.call('loadTagger', taggerSettings(speechModelDir(paths.data, soundModel), threads));
    } catch (error) {
      await engine.stop();
      if (error instanceof OstrelError) throw error;
      log.warn('sound tagger failed to load', { error: errorText(error) });
      await discardIfDamaged(this.services, soundModel);
      throwUnavailable(`${soundModel.label} could not be loaded on this PC.`);
    }
    log.info('sound tagger loaded', { ms: Math.round(performance.now() - startedAt), threads, freeRamMb });
    return engine;
  }
}

async function tagWindows(
  engine: EngineProcess,
  samples: Float32Array,
  { startMs, signal, budgetMs = 12 * secondMs }: TagOptions & { startMs: number },
): Promise<SoundReport> {
  const { hop, windows } = soundWindows(samples.length);
  const cells: SoundCell[] = [];
  let spentMs = 0;
  for (const { cell, window } of windows) {
    if (signal?.aborted) throw new OstrelError('cancelled', taggingStoppedText);
    if (spentMs >= budgetMs) break;
    const padded = new Float32Array(Math.max(sampleRate, window.end - window.start));
    padded.set(samples.subarray(window.start, window.end));
    const startedAt = performance.now();
    const events = await engine.call('tag', { samples: padded });
    spentMs += performance.now() - startedAt;
    cells.push({ startMs: startMs + msOf(cell.start), endMs: startMs + msOf(cell.end), events });
  }
  const endMs = cells.at(-1)?.endMs ?? startMs;
  return { startMs, endMs, labels: mergeSoundLabels(cells, msOf(hop)), partial: cells.length < windows.length };
}

const second = audioLimits.sampleRate;
const maxCells = 150;

/** Cuts a recording into cells. What is heard in the window around a cell counts for that cell. */
export function soundWindows(length: number): { hop: number; windows: { cell: SampleSpan; window: SampleSpan }[] } {
  const hop = Math.max(second, Math.ceil(length / maxCells / (second / 2)) * (second / 2));
  const windowLength = Math.min(10 * second, 2 * hop);
  const windows = Array.from({ length: Math.ceil(length / hop) }, (_, at) => {
    const cell = { start: at * hop, end: Math.min(length, (at + 1) * hop) };
    const centred = Math.round((cell.start + cell.end - windowLength) / 2);
    const start = clamp(centred, 0, length - windowLength);
    return { cell, window: { start, end: Math.min(length, start + windowLength) } };
  });
  return { hop, windows };
}
