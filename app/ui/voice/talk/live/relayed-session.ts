import type { RealtimeEvent } from '../../../../../common/methods/calls.ts';
import { coughMs } from '../../../../../common/sound/hush-times.ts';
import { pcm16ToFloat } from '../../../../../common/sound/pcm.ts';
import { Resampler } from '../../../../../common/sound/resampler.ts';
import { soundLevel } from '../../../../../common/sound/sound-level.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { base64OfBytes, bytesOfBase64 } from '../../../data/files/base64.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { lostText } from '../../../foundation/link/rpc-error.ts';
import { meterLevel } from '../../sound/levels.ts';
import type { VoiceOutlet } from '../../speech-out/voice-outlet.ts';
import { type LivePhase, personSpeaks } from '../talk-state.ts';
import { clearLevels, voiceOutputLevels } from './call-levels.ts';
import type { VoiceMeans } from './live-voice.ts';

const sampleRate = 24_000;
/** The runtime keeps the voice for so long when it hears nothing. */
const linkLostMs = 10 * secondMs;
const retryMs = 500;

interface RelayedSessionNeeds extends VoiceMeans {
  sessionId: string;
  phase(phase: LivePhase): void;
  /** It ended by itself. */
  ended(reason: string): void;
}

/** A voice whose sound goes through the runtime, which speaks with the provider. */
export class RelayedSession {
  readonly #player: AnswerPlayer;
  #resampler?: Resampler;
  #closed = false;
  #cough?: ReturnType<typeof setTimeout>;

  constructor(private readonly needs: RelayedSessionNeeds) {
    this.#player = new AnswerPlayer(needs.outlet);
    needs.microphone.listener = {
      sound: (samples, rate) => this.#send(samples, rate),
      speech: (speaks) => this.#heard(speaks),
      lost: () => this.#end('The microphone is gone.'),
    };
    needs.phase('listening');
    void this.#pull();
  }

  close(): void {
    this.#closed = true;
    clearTimeout(this.#cough);
    this.#player.cut();
    clearLevels();
  }

  #end(reason: string): void {
    if (this.#closed) return;
    this.close();
    this.needs.ended(reason);
  }

  #send(samples: Float32Array, rate: number): void {
    // What waits for a lost link comes in a burst, long after it was said.
    if (!rpc.isOpen) return;
    if (this.#resampler?.inputRate !== rate) this.#resampler = new Resampler(rate, sampleRate, { lowPass: true });
    const audio = base64OfBytes(this.#resampler.push(samples));
    rpc.call('calls.realtimeSend', { sessionId: this.needs.sessionId, audio }).catch(() => {});
  }

  async #pull(): Promise<void> {
    const { sessionId } = this.needs;
    let failingSince: number | undefined;
    for (let after = 0; !this.#closed; ) {
      try {
        const { events, next, closed } = await rpc.call('calls.realtimePull', { sessionId, after });
        const wasLost = failingSince !== undefined;
        failingSince = undefined;
        after = next;
        for (const event of events) if (!this.#closed) this.#take(event);
        // A runtime that was started anew knows nothing of it.
        if (closed !== undefined) this.#end(wasLost ? lostText : closed);
      } catch {
        failingSince ??= Date.now();
        if (Date.now() - failingSince > linkLostMs) this.#end(lostText);
        else await new Promise((resolve) => setTimeout(resolve, retryMs));
      }
    }
  }

  #take(event: RealtimeEvent): void {
    const { phase } = this.needs;
    if (event.type === 'audio') this.#player.play(bytesOfBase64(event.data));
    else if (event.type === 'speaking') {
      this.#player.begin();
      phase('speaking');
    } else if (event.type === 'done') {
      this.#player.done();
      phase('listening');
    }
    if (event.type === 'interrupted') this.#cut();
  }

  /** The provider does not hear them. */
  othersSpeak(on: boolean): void {
    this.#hush(on);
  }

  #heard(speaks: boolean): void {
    personSpeaks.value = speaks;
    this.#hush(speaks);
  }

  /** The provider notices the person later than this window does, and a cough just as well. */
  #hush(speaks: boolean): void {
    clearTimeout(this.#cough);
    this.needs.outlet.hush(speaks);
    if (speaks) this.#cough = setTimeout(() => this.#cut(), coughMs);
  }

  #cut(): void {
    clearTimeout(this.#cough);
    this.needs.phase('listening');
    const playedMs = this.#player.cut();
    if (playedMs === undefined) return;
    rpc.call('calls.realtimeInterrupt', { sessionId: this.needs.sessionId, playedMs }).catch(() => {});
  }
}

/** So that the first piece does not begin in the past. */
const leadSeconds = 0.03;

/** Plays a voice whose sound comes in pieces, without gaps, and knows how much of an answer was heard. */
class AnswerPlayer {
  /** What stops each piece. */
  readonly #playing = new Set<() => void>();
  #playAt = 0;
  #answerMs = 0;
  /** Of what still comes of an answer that was cut, nothing is played. */
  #state: 'speaking' | 'done' | 'cut' = 'done';

  constructor(private readonly outlet: VoiceOutlet) {}

  begin(): void {
    this.#state = 'speaking';
    this.#answerMs = 0;
  }

  done(): void {
    if (this.#state === 'speaking') this.#state = 'done';
  }

  play(pcm: Uint8Array): void {
    const samples = pcm16ToFloat(pcm);
    if (this.#state === 'cut' || samples.length === 0) return;
    this.#playAt = Math.max(this.#playAt, this.outlet.context.currentTime + leadSeconds);
    const beginsAt = performance.now() + this.#aheadMs();
    const { seconds, stop } = this.outlet.play(samples, sampleRate, () => this.#playing.delete(stop), this.#playAt);
    voiceOutputLevels.queue(meterLevel(soundLevel(samples)), beginsAt, seconds * 1000);
    this.#playing.add(stop);
    this.#playAt += seconds;
    this.#answerMs += seconds * 1000;
  }

  /** Gives how much of the answer was heard; nothing when it was over. */
  cut(): number | undefined {
    this.outlet.hush(false);
    if (this.#state !== 'speaking' && this.#playing.size === 0) return undefined;
    const heardMs = Math.max(0, this.#answerMs - this.#aheadMs());
    for (const stop of this.#playing) stop();
    this.#playing.clear();
    this.#playAt = 0;
    this.#state = 'cut';
    voiceOutputLevels.clear();
    return Math.round(heardMs);
  }

  #aheadMs(): number {
    return Math.max(0, this.#playAt - this.outlet.context.currentTime) * 1000;
  }
}
