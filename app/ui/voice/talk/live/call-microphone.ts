import { effect, untracked } from '@preact/signals';
import type { Capture, OnSamples } from '../../../../../common/sound/open-capture.ts';
import { pcm16ToFloat } from '../../../../../common/sound/pcm.ts';
import { Resampler } from '../../../../../common/sound/resampler.ts';
import { soundLevel } from '../../../../../common/sound/sound-level.ts';
import { notePerson } from '../../../foundation/person-here.ts';
import { meterLevel } from '../../sound/levels.ts';
import { UtteranceDetector } from '../../turn/utterance-detector.ts';
import { dictatingChat, startingDictation } from '../../voice-state.ts';
import { openChosenMicrophone } from '../chosen-microphone.ts';
import { microphoneMuted } from '../talk-state.ts';
import { micLevelMeter } from './call-levels.ts';

/** The rate of live voices; a device may give another. */
const sampleRate = 24_000;
const blockMs = 40;
/** Short, so that a quick answer does not meet somebody who seems to speak still. */
const silenceMs = 160;

interface Listener {
  sound?: OnSamples;
  /** The person begins to speak, or stops. */
  speech?(speaks: boolean): void;
  /** Another microphone took the place of the one before. */
  changed?(track: MediaStreamTrack): void;
  /** There is no microphone any more. */
  lost?(): void;
}

/** The microphone of a live voice. It is opened before the call, so that none begins which hears nobody. */
export class CallMicrophone {
  static readonly #all = new Set<CallMicrophone>();
  listener?: Listener;
  #capture?: Capture;
  #closed = false;
  #resampler?: Resampler;
  readonly #detector = new UtteranceDetector({ silenceMs });
  readonly #unfollow = effect(() => this.#mute(isMuted()));

  private constructor() {
    CallMicrophone.#all.add(this);
  }

  static async open(): Promise<CallMicrophone> {
    const microphone = new CallMicrophone();
    try {
      await microphone.change();
      return microphone;
    } catch (error) {
      microphone.close();
      throw error;
    }
  }

  /** All that are open go on with the device that the person has chosen now. */
  static async changeAll(): Promise<void> {
    await Promise.all([...CallMicrophone.#all].map((microphone) => microphone.change()));
  }

  get track(): MediaStreamTrack | undefined {
    return this.#capture?.stream.getAudioTracks()[0];
  }

  /** Opens the device that the person has chosen for calls, in place of the one before. */
  async change(): Promise<void> {
    const capture = await openChosenMicrophone((samples, rate) => this.#hear(samples, rate), { sampleRate, blockMs });
    if (this.#closed) return capture.close();
    const before = this.#capture;
    this.#capture = capture;
    this.#mute(untracked(isMuted));
    const { track } = this;
    track?.addEventListener('ended', () => this.#ended(capture));
    if (before && track) this.listener?.changed?.(track);
    before?.close();
  }

  close(): void {
    this.#closed = true;
    CallMicrophone.#all.delete(this);
    this.#unfollow();
    this.#capture?.close();
    micLevelMeter.clear();
  }

  #mute(muted: boolean): void {
    if (this.track) this.track.enabled = !muted;
  }

  /** As when it is unplugged. */
  #ended(capture: Capture): void {
    if (this.#closed || capture !== this.#capture) return;
    this.change().catch(() => this.#closed || this.listener?.lost?.());
  }

  #hear(samples: Float32Array, rate: number): void {
    if (this.#closed) return;
    micLevelMeter.push(meterLevel(soundLevel(samples)));
    this.listener?.sound?.(samples, rate);
    if (this.#resampler?.inputRate !== rate) this.#resampler = new Resampler(rate);
    const edge = this.#detector.feed(pcm16ToFloat(this.#resampler.push(samples)));
    if (!edge) return;
    notePerson();
    this.listener?.speech?.(edge === 'start');
  }
}

/** What is dictated is not for the call. */
function isMuted(): boolean {
  return microphoneMuted.value || (dictatingChat.value ?? startingDictation.value) !== undefined;
}
