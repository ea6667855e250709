import { errorText } from '../../../../common/errors.ts';
import { routingOf } from '../../../../common/models/routing-choice.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { installBytes } from './installed-model.ts';

interface AutoRecord {
  state: 'running' | 'done' | 'failed' | 'declined';
  id: string;
  tries: number;
}

const namespace = 'voice.local';
const startDelayMs = 30_000;
const maxTries = 3;
const spareBytes = 2e9;

/** Fetches a voice and a speech-to-text model once, unless the person chose otherwise or the disk is short. */
export class SpeechAutoInstall {
  /** The download of the speech-to-text model, while it lasts. */
  running?: Promise<void>;
  #armed = false;
  #triedThisRun = false;
  #chosen?: string;

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {}

  /** Gives the function that stops it. */
  start(): () => void {
    const { outside, settings, bus, localSpeech } = this.services;
    if (outside.env.OSTREL_TEST_DATA) return () => {};
    this.#chosen = settings.get().voice.localStt;
    const stopListening = bus.on('settings.updated', ({ voice }) => this.#settingsChanged(voice.localStt));
    const timer = this.timers.set(() => {
      this.#armed = true;
      this.#check();
      void guardedAsync(this.services.log, 'local voice not fetched at start', () => this.#voice());
      void localSpeech.pulls.ensureTurn();
    }, startDelayMs);
    return () => {
      stopListening();
      this.timers.clear(timer);
    };
  }

  #settingsChanged(chosen: string | undefined): void {
    // What the person took away is never fetched again unasked.
    if (this.#chosen && !chosen) this.#save({ state: 'declined', id: this.#chosen, tries: this.#record()?.tries ?? 0 });
    this.#chosen = chosen;
    if (this.#armed) this.#check();
  }

  async #voice(): Promise<void> {
    const { kv, clock, localSpeech } = this.services;
    if (kv.get(namespace, 'autoTts') === true) return;
    if (!localSpeech.anyVoice()) await localSpeech.fetchVoice({ again: true });
    if (localSpeech.anyVoice()) kv.set(namespace, 'autoTts', true, clock.now());
  }

  #check(): void {
    if (this.#triedThisRun || !this.#settingsAllow()) return;
    const { state, tries = 0 } = this.#record() ?? {};
    if (state === 'done' || state === 'declined' || tries >= maxTries) return;
    this.#triedThisRun = true;
    this.running = this.#run(tries + 1).finally(() => {
      this.running = undefined;
    });
  }

  #settingsAllow(): boolean {
    const { voice, routing } = this.services.settings.get();
    return !voice.localStt && ['auto', 'local'].includes(routingOf(routing, 'stt'));
  }

  async #run(tries: number): Promise<void> {
    const { localSpeech, log } = this.services;
    const { models, engine } = await localSpeech.models();
    if (!engine.ready) return log.info('local speech auto download skipped: the engine does not load here');
    const model = models.find(({ purpose, recommended }) => purpose === 'stt' && recommended);
    if (!model) return;
    const { id } = model;
    if (model.installed) return this.#save({ state: 'declined', id, tries: 0 });

    const companions = localSpeech.pulls.missingTurnModels().reduce((sum, { download }) => sum + download.bytes, 0);
    if ((localSpeech.freeBytes() ?? Infinity) < installBytes(model) + companions + spareBytes) {
      return log.info('local speech auto download skipped: disk low', { model: id });
    }
    this.#save({ state: 'running', id, tries });
    log.info('local speech auto download', { model: id, tries });
    try {
      await localSpeech.pull(id, { auto: true, choose: () => this.#settingsAllow() });
      this.#save({ state: 'done', id, tries });
    } catch (error) {
      this.#save({ state: 'failed', id, tries });
      log.warn('local speech auto download failed', { model: id, error: errorText(error) });
    }
  }

  #record(): AutoRecord | undefined {
    return this.services.kv.get<AutoRecord>(namespace, 'autoStt');
  }

  #save(record: AutoRecord): void {
    const { kv, clock, log } = this.services;
    const at = clock.now();
    guarded(log, 'local speech auto record not saved', () => kv.set(namespace, 'autoStt', { ...record, at }, at));
  }
}
