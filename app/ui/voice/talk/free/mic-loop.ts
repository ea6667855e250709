import { echoShowsMs, quietMs, surePersonMs } from '../../../../../common/sound/hush-times.ts';
import type { OnSamples } from '../../../../../common/sound/open-capture.ts';
import { audioLimits, pcm16ToFloat } from '../../../../../common/sound/pcm.ts';
import { Resampler } from '../../../../../common/sound/resampler.ts';
import { pcm16Wav } from '../../../../../common/sound/wav.ts';
import type { TurnModels } from '../../turn/turn-models.ts';
import { UtteranceDetector } from '../../turn/utterance-detector.ts';
import type { Heard } from './hear-speech.ts';

const bytesPerMs = (2 * audioLimits.sampleRate) / 1000;
/** What was said before the detector was sure. */
const preRollMs = 300;
/** Where the browser takes the app's voice out of the sound, it lets the first words through only faintly. */
const overVoicePreRollMs = 800;
/** Words may be over by then. Whether the turn is takes longer to tell. */
const earlyMs = 96;
/** One may be a cough. */
const echoAlarms = 2;
/** A longer one costs a slow link too much. */
const longestEarlyMs = 20_000;

export interface MicLoopNeeds {
  /** The loop closes what it gives. */
  open(onSamples: OnSamples): Promise<{ close(): void }>;
  hear(recording: Blob): Promise<Heard>;
  /** Whether a recording may be heard in vain. */
  hearsForFree(): boolean;
  isMuted(): boolean;
  /** The microphone would hear nothing but the app. */
  isDeaf(): boolean;
  /** Nothing can be sent: all that is said meanwhile would arrive at once, and late. */
  isCutOff(): boolean;
  /** The app reads aloud, or did within so many milliseconds. */
  isReading(agoMs: number): boolean;
  /** Lets the app's voice pause. */
  hush(on: boolean): void;
  /** The sound over it fell silent with it, again and again: it is its echo. */
  hearsApp?(): void;
  now(): number;
  turnModels?(): Promise<TurnModels>;
}

export interface Utterance {
  heard: Promise<Heard>;
  /** When the person had said it. */
  endedAt: number;
  /** It is short, and the app was speaking: a cough, or "Stop". */
  isDoubtful?: true;
}

interface MicLoopSink {
  /** The person begins or ends to speak. */
  speaking(on: boolean): void;
  /** They speak over what is being read. */
  interrupts(): void;
  said(utterance: Utterance): void;
  /** What they said is lost. */
  missed(): void;
}

interface Take {
  pcm: Uint8Array[];
  isDoubtful?: true;
  /** It began while nothing could be sent. Without its first words, the rest may mean the opposite. */
  isLost?: true;
  /** What was heard up to a pause, as long as nothing was said since. */
  early?: { spokenMs: number; heard: Promise<Heard> };
}

/** Listens for as long as a conversation lasts, and hands over what the person says, utterance by utterance. */
export class MicLoop {
  #input?: { close(): void };
  #isClosed = false;
  #resampler?: Resampler;
  #detector = new UtteranceDetector();
  /** Loaded, and not in use yet. */
  #models?: TurnModels;
  readonly #gate = new EchoGate();
  readonly #lag = new SoundLag();
  #lateMs = 0;
  #recent: Uint8Array[] = [];
  #take?: Take;
  #silentMs = 0;
  #isHearingEarly = false;
  /** So often in a row nobody spoke on when the app fell silent. */
  #falseAlarms = 0;

  constructor(
    private readonly needs: MicLoopNeeds,
    private readonly sink: MicLoopSink,
  ) {}

  async open(): Promise<void> {
    this.needs.turnModels?.().then(
      (models) => (this.#models = models),
      (error) => warnOfModels(error),
    );
    const input = await this.needs.open((samples, rate) => this.#hear(samples, rate));
    if (this.#isClosed) input.close();
    else this.#input = input;
  }

  /** Whoever is speaking has said it all: nobody waits for a pause. */
  finish(): void {
    this.#end();
    this.#detector.reset();
  }

  /** The person is about to be muted. What they have finished saying was for the call, and half a sentence is not. */
  mute(): void {
    if (this.#silentMs >= pauseMs) this.finish();
  }

  close(): void {
    this.#forget();
    this.#isClosed = true;
    this.#input?.close();
  }

  #hear(samples: Float32Array, rate: number): void {
    if (this.#isClosed) return;
    this.#lateMs = this.#lag.feed((samples.length / rate) * 1000, this.needs.now());
    if (this.needs.isMuted()) {
      this.#forget();
      this.#recent = [];
      return;
    }
    if (this.#resampler?.inputRate !== rate) this.#resampler = new Resampler(rate, undefined, { lowPass: true });
    const pcm = this.#resampler.push(samples);
    this.#keep(pcm);
    if (this.needs.isDeaf()) {
      this.#forget();
      // Who answers at once has begun before anybody listens.
      this.#recent = latest(this.#recent, preRollMs);
      return;
    }
    this.#useModels();
    const edge = this.#detector.feed(pcm16ToFloat(pcm));
    const speech = this.#detector.utterance;
    this.#silentMs = speech?.silentMs ?? this.#silentMs;
    if (edge === 'start') this.#begin();
    if (this.#gate.isJudging || this.#isOverApp()) this.#judge(pcm.length / bytesPerMs, speech);
    else {
      this.#gate.reset();
      this.#falseAlarms = 0;
      if (this.#take?.isDoubtful && speech?.silentMs === 0) this.#trust(this.#take);
    }
    if (edge === 'end') this.#end();
    else if (this.#take && speech) this.#hearEarly(this.#take, speech);
  }

  #begin(): void {
    const isDoubtful = this.#isOverApp();
    const pcm = latest(this.#recent, isDoubtful ? overVoicePreRollMs : preRollMs);
    this.#take = { pcm, ...(isDoubtful && { isDoubtful }), ...(this.needs.isCutOff() && { isLost: true }) };
    if (!isDoubtful) this.sink.speaking(true);
  }

  /** Whether the sound that was judged last came while the app was heard. */
  #isOverApp(): boolean {
    return this.needs.isReading(quietMs + this.#lateMs + this.#detector.waitingMs);
  }

  /** Neither an echo nor a cough lasts so long. */
  #trust(take: Take): void {
    delete take.isDoubtful;
    this.sink.speaking(true);
  }

  #end(): void {
    const take = this.#take;
    this.#take = undefined;
    // A sound for which the app did not even fall silent.
    if (!take || (take.isDoubtful && !this.#gate.isJudging)) return;
    this.#handOver(take);
    if (!take.isDoubtful) this.sink.speaking(false);
  }

  #judge(ms: number, speech: UtteranceDetector['utterance']): void {
    const take = this.#take;
    if (take && !take.isDoubtful) return;
    const verdict = this.#gate.feed(ms, speech, this.#detector.waitingMs, this.#lateMs);
    if (!verdict) return;
    if (verdict === 'person' && take) {
      this.#trust(take);
      this.sink.interrupts();
    } else if (verdict === 'nobody') {
      if (take) this.#handOver(take);
      this.#take = undefined;
      this.#detector.reset();
    }
    this.needs.hush(verdict === 'hush');
    if (verdict === 'hush') return;
    this.#falseAlarms = verdict === 'nobody' ? this.#falseAlarms + 1 : 0;
    if (this.#falseAlarms === echoAlarms) this.needs.hearsApp?.();
  }

  #handOver({ pcm, early, isDoubtful, isLost }: Take): void {
    if (isLost) {
      if (!isDoubtful) this.sink.missed();
      return;
    }
    const heard = early?.heard ?? this.needs.hear(recordingOf(pcm));
    this.sink.said({ heard, endedAt: this.needs.now() - this.#silentMs, ...(isDoubtful && { isDoubtful }) });
  }

  #hearEarly(take: Take, { spokenMs, silentMs }: { spokenMs: number; silentMs: number }): void {
    if (take.early && take.early.spokenMs !== spokenMs) take.early = undefined;
    const isWorthIt = silentMs >= earlyMs && spokenMs <= longestEarlyMs && !take.early && !take.isDoubtful;
    if (!isWorthIt || take.isLost || this.#isHearingEarly || !this.needs.hearsForFree()) return;
    this.#isHearingEarly = true;
    const heard = this.needs.hear(recordingOf(take.pcm));
    take.early = { spokenMs, heard };
    const done = () => (this.#isHearingEarly = false);
    heard.then(done, done);
  }

  #keep(pcm: Uint8Array): void {
    this.#take?.pcm.push(pcm);
    this.#recent.push(pcm);
    this.#recent = latest(this.#recent, overVoicePreRollMs);
  }

  #useModels(): void {
    if (!this.#models || this.#take || this.#detector.speaking) return;
    this.#detector = new UtteranceDetector({ models: this.#models, onModelError: warnOfModels });
    this.#models = undefined;
  }

  /** What was being said is lost. */
  #forget(): void {
    const take = this.#take;
    this.#take = undefined;
    this.#detector.reset();
    if (this.#gate.isJudging) this.needs.hush(false);
    this.#gate.reset();
    if (take && !take.isDoubtful) this.sink.speaking(false);
  }
}

function latest(pcm: readonly Uint8Array[], ms: number): Uint8Array[] {
  let from = pcm.length;
  for (let bytes = 0; from > 0 && bytes < ms * bytesPerMs; from--) bytes += pcm[from - 1]?.length ?? 0;
  return pcm.slice(from);
}

function recordingOf(pcm: readonly Uint8Array[]): Blob {
  return new Blob([pcm16Wav(pcm)], { type: 'audio/wav' });
}

function warnOfModels(error: unknown): void {
  console.warn('[ostrel] turn models off, the level detector decides:', error);
}

/** Whoever has been silent for longer does not speak now. */
const pauseMs = 160;
/** After a false alarm, only a longer sound is worth the next silence. */
const wiserMs = 300;

type Verdict = 'hush' | 'person' | 'nobody';

/**
 * Tells whether somebody speaks over the app's voice. The microphone hears that voice too, so at the first sound the app
 * falls silent ("hush"), and a moment later the silence tells.
 */
export class EchoGate {
  /** All times are those of the sound. */
  #now = 0;
  #hushedAt?: number;
  #hadFalseAlarm = false;
  /** How long somebody has spoken without a pause. */
  #soundMs = 0;

  get isJudging(): boolean {
    return this.#hushedAt !== undefined;
  }

  /**
   * Takes how much sound came, who speaks in what was looked at so far, and how much of it still waits for that. `lateMs`:
   * the sound is that old.
   */
  feed(ms: number, speech?: { silentMs: number }, waitingMs = 0, lateMs = 0): Verdict | undefined {
    this.#now += ms;
    const speaks = speech !== undefined && speech.silentMs <= pauseMs;
    this.#soundMs = speaks ? this.#soundMs + ms : 0;
    if (this.#hushedAt === undefined) {
      if (!speaks || (this.#hadFalseAlarm && this.#soundMs - speech.silentMs < wiserMs)) return undefined;
      this.#hushedAt = this.#now + lateMs;
      return 'hush';
    }
    const judgedMs = this.#now - waitingMs - this.#hushedAt;
    if (judgedMs < (speaks ? surePersonMs : echoShowsMs)) return undefined;
    this.#hushedAt = undefined;
    this.#hadFalseAlarm = !speaks;
    return speaks ? 'person' : 'nobody';
  }

  /** The app has stopped by itself. */
  reset(): void {
    this.#hushedAt = undefined;
    this.#hadFalseAlarm = false;
    this.#soundMs = 0;
  }
}

/** The two clocks drift apart by less than this. */
const drift = 0.0005;

/** How far the sound that arrives is behind what sounds now: a busy page gets it late. */
export class SoundLag {
  #soundMs = 0;
  #least = Number.POSITIVE_INFINITY;

  /** Takes how much sound came, and when. */
  feed(ms: number, now: number): number {
    this.#soundMs += ms;
    const behind = now - this.#soundMs;
    this.#least = Math.min(this.#least + ms * drift, behind);
    return behind - this.#least;
  }
}
