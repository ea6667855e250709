import { createRequire } from 'node:module';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../../common/errors.ts';
import { SharedWork } from '../../../../common/shared-work.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import type { Services } from '../../../services.ts';
import { EngineProcess } from './engine-process.ts';

const failureKeptMs = 10 * minuteMs;
const notLoadedText = 'The local speech engine could not be loaded on this PC.';
const blockedText =
  'Windows blocked the local speech engine (Smart App Control or an app control policy does not trust its files on this PC yet).';

/** Starts the processes of the speech engine, and remembers whether it runs on this PC. */
export class EngineLoader {
  readonly #processes = new Set<EngineProcess>();
  readonly #checks = new SharedWork<void>();
  #lastLoad?: 'worked' | { error: OstrelError; at: number };
  #stopped = false;

  constructor(
    private readonly services: Pick<Services, 'paths' | 'outside' | 'clock' | 'log'>,
    private readonly timers: Timers,
  ) {}

  /** Starts nothing: an installed engine counts as running until a load has shown otherwise. */
  runsHere(): boolean {
    return this.#lastLoad ? this.#lastLoad === 'worked' : attempt(() => this.#modulePath()) !== undefined;
  }

  async check(): Promise<void> {
    if (this.#lastLoad === 'worked') return;
    await this.#checks.run('', async () => (await this.loadSpeechEngine()).engine.stop());
  }

  /** A new process with the library loaded, which the caller stops. */
  async loadSpeechEngine(): Promise<{ engine: EngineProcess; tagsSounds: boolean }> {
    const { paths, clock, log } = this.services;
    const last = this.#lastLoad;
    if (typeof last === 'object' && Math.abs(clock.now() - last.at) < failureKeptMs) throw last.error;
    if (this.#stopped) throwUnavailable(notLoadedText);
    let engine: EngineProcess | undefined;
    try {
      engine = this.#track(
        new EngineProcess(join(paths.resources, 'programs', 'speech-engine.mjs'), this.#modulePath(), this.timers),
      );
      const { tagsSounds } = await engine.call('open', null);
      this.#lastLoad = 'worked';
      return { engine, tagsSounds };
    } catch (cause) {
      await engine?.stop();
      log.info('local speech engine does not load', { error: errorText(cause) });
      const isBlocked = /application control|smart app control|blocked/i.test(errorText(cause));
      const error = new OstrelError('unavailable', isBlocked ? blockedText : notLoadedText);
      this.#lastLoad = { error, at: clock.now() };
      throw error;
    }
  }

  async stop(): Promise<void> {
    this.#stopped = true;
    await Promise.all(Array.from(this.#processes, (engine) => engine.stop()));
  }

  #track(engine: EngineProcess): EngineProcess {
    this.#processes.add(engine);
    void engine.exited.then(() => this.#processes.delete(engine));
    return engine;
  }

  #modulePath(): string {
    const { OSTREL_TEST_DATA, TAMSEL_SPEECH_STAND_IN } = this.services.outside.env;
    return createRequire(import.meta.url).resolve((OSTREL_TEST_DATA && TAMSEL_SPEECH_STAND_IN) || 'sherpa-onnx-node');
  }
}
