import { soundLevel } from '../../../../common/sound/sound-level.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { hannWindow, Spectrum } from './spectrum.ts';
import type { TurnModels } from './turn-models.ts';

const frameMs = 32;
const askAfterMs = 250;
const unfinishedMs = 3000;
/** 8 seconds. */
const heldFrames = 250;
const mostWaiting = 30;

interface DetectorOptions {
  models?: TurnModels;
  /** The silence that ends an utterance, where no model tells its end. */
  silenceMs?: number;
  maxMs?: number;
  /** A model that fails once is not asked again. */
  onModelError?(error: unknown): void;
}

interface Utterance {
  startedAt: number;
  lastSpeech: number;
  frames: Float32Array[];
  /** The model was asked about the silence that runs. */
  asked: boolean;
}

/** Says when somebody begins to speak, and when they have finished. Its clock is the sound itself. */
export class UtteranceDetector {
  readonly #options: DetectorOptions;
  readonly #models: TurnModels;
  readonly #level = new SpeechLevel();
  #frame = new Float32Array(frameSamples);
  #filled = 0;
  #clock = 0;
  /** Whether each of the last frames was speech, while nobody is speaking. */
  #recent: boolean[] = [];
  #utterance?: Utterance;
  #edges: ('start' | 'end')[] = [];
  /** Of the work that is under way, only what began after the last reset counts. */
  #resets = 0;
  #waiting = 0;
  #ratings: Promise<void> = Promise.resolve();

  constructor(options: DetectorOptions = {}) {
    this.#options = options;
    this.#models = { ...options.models };
  }

  get speaking(): boolean {
    return this.#utterance !== undefined;
  }

  /** Of who speaks now: for how long, up to their last sound, and the silence since. */
  get utterance(): { spokenMs: number; silentMs: number } | undefined {
    if (!this.#utterance) return undefined;
    const { startedAt, lastSpeech } = this.#utterance;
    return { spokenMs: lastSpeech - startedAt, silentMs: this.#clock - lastSpeech };
  }

  /** So much of the sound has not been judged yet: a model may be slow. */
  get waitingMs(): number {
    return this.#waiting * frameMs;
  }

  /** Takes 16 kHz, and gives the oldest edge that nobody was told yet. */
  feed(samples: Float32Array): 'start' | 'end' | undefined {
    for (let at = 0; at < samples.length; ) {
      const part = samples.subarray(at, at + frameSamples - this.#filled);
      this.#frame.set(part, this.#filled);
      this.#filled += part.length;
      at += part.length;
      if (this.#filled < frameSamples) break;
      this.#take(this.#frame);
      this.#frame = new Float32Array(frameSamples);
      this.#filled = 0;
    }
    return this.#edges.shift();
  }

  reset(): void {
    this.#resets++;
    this.#close();
    this.#edges = [];
  }

  #take(frame: Float32Array): void {
    if (!this.#models.speech && this.#waiting === 0) {
      this.#step(frame, this.#level.isSpeech(frame));
      return;
    }
    const resets = this.#resets;
    this.#waiting++;
    this.#ratings = this.#ratings.then(async () => {
      const isSpeech = await this.#rate(frame);
      this.#waiting--;
      if (resets === this.#resets) this.#step(frame, isSpeech);
    });
  }

  async #rate(frame: Float32Array): Promise<boolean> {
    try {
      if (this.#models.speech && this.#waiting > mostWaiting) {
        throw new Error('The voice activity model is slower than real time.');
      }
      const rating = await this.#models.speech?.(frame);
      if (rating !== undefined) return rating >= (this.speaking ? 0.35 : 0.5);
    } catch (error) {
      this.#giveUp('speech', error);
    }
    return this.#level.isSpeech(frame);
  }

  #step(frame: Float32Array, isSpeech: boolean): void {
    this.#clock += frameMs;
    const utterance = this.#utterance;
    if (!utterance) {
      this.#recent = [...this.#recent.slice(-3), isSpeech];
      if (this.#recent.filter(Boolean).length < 3) return;
      this.#open([frame]);
      this.#edges.push('start');
      return;
    }
    utterance.frames.push(frame);
    if (utterance.frames.length > heldFrames) utterance.frames.shift();
    if (isSpeech) {
      utterance.lastSpeech = this.#clock;
      utterance.asked = false;
    }
    const silence = this.#clock - utterance.lastSpeech;
    const isOver = this.#clock - utterance.startedAt >= (this.#options.maxMs ?? 2 * minuteMs);
    if (isOver || silence >= this.#longestSilence(utterance)) this.#end();
    else if (this.#models.finished && !utterance.asked && silence >= askAfterMs)
      void this.#askWhetherFinished(utterance);
  }

  #longestSilence({ asked }: Utterance): number {
    if (asked || this.#models.finished) return askAfterMs + unfinishedMs;
    return this.#options.silenceMs ?? 1100;
  }

  async #askWhetherFinished(utterance: Utterance): Promise<void> {
    const { lastSpeech, frames } = utterance;
    const isSameSilence = () => this.#utterance === utterance && utterance.lastSpeech === lastSpeech;
    utterance.asked = true;
    const sound = new Float32Array(frames.length * frameSamples);
    for (const [at, frame] of frames.entries()) sound.set(frame, at * frameSamples);
    try {
      const rating = (await this.#models.finished?.(sound)) ?? 0;
      if (isSameSilence() && rating >= 0.5) this.#end();
    } catch (error) {
      this.#giveUp('finished', error);
      if (isSameSilence()) utterance.asked = false;
    }
  }

  #open(frames: Float32Array[]): void {
    this.#utterance = { startedAt: this.#clock, lastSpeech: this.#clock, frames, asked: false };
    this.#recent = [];
  }

  #close(): void {
    this.#utterance = undefined;
    this.#recent = [];
  }

  #end(): void {
    this.#close();
    this.#edges.push('end');
  }

  #giveUp(model: keyof TurnModels, error: unknown): void {
    if (!this.#models[model]) return;
    delete this.#models[model];
    this.#options.onModelError?.(error);
  }
}

const frameSamples = 512;

/** The least level of a frame that counts as speech. */
const threshold = 0.018;
const firstBin = 3;
const endBin = 128;
const flattest = 0.45;
const fade = hannWindow(frameSamples);
const spectrum = new Spectrum(frameSamples);
const faded = new Float64Array(frameSamples);
const powers = new Float64Array(endBin);

/** Tells speech from the noise of the room by its loudness, and by its tones. */
class SpeechLevel {
  #floor = 0.004;

  isSpeech(frame: Float32Array): boolean {
    const level = soundLevel(frame);
    const isSpeech = level > Math.max(threshold, 3 * this.#floor) && flatness(frame) < flattest;
    if (isSpeech) this.#floor = Math.min(level, this.#floor * 1.005);
    else this.#floor = level < this.#floor ? level : this.#floor + (level - this.#floor) * 0.02;
    return isSpeech;
  }
}

/** Near 1 for noise, which has all frequencies; low for a voice. */
function flatness(frame: Float32Array): number {
  for (let at = 0; at < frameSamples; at++) faded[at] = (frame[at] ?? 0) * (fade[at] ?? 0);
  spectrum.read(faded, powers);
  let sum = 0;
  let logarithms = 0;
  for (let bin = firstBin; bin < endBin; bin++) {
    const power = (powers[bin] ?? 0) + 1e-12;
    sum += power;
    logarithms += Math.log(power);
  }
  const count = endBin - firstBin;
  return Math.exp(logarithms / count) / (sum / count);
}
