import { effect } from '@preact/signals';
import { callMovedReason, type VoiceControl } from '../../../../../common/calls/call-constants.ts';
import type { StartedCall } from '../../../../../common/methods/calls.ts';
import { coughMs } from '../../../../../common/sound/hush-times.ts';
import { liveVoiceLine } from '../../../calls/labels/engine-names.ts';
import { liveCalls } from '../../../calls/state/call-store.ts';
import { together } from '../../../controls/listen.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { lostText } from '../../../foundation/link/rpc-error.ts';
import { onLongLoss } from '../free/while-talking.ts';
import { type LivePhase, personSpeaks } from '../talk-state.ts';
import { clearLevels, speechFrom, voiceOutputLevels } from './call-levels.ts';
import type { VoiceMeans } from './live-voice.ts';
import { ProviderLine } from './provider-line.ts';

const measureMs = 50;
/** A pause between two words is none between two answers. */
const answerPauseMs = 600;
/** The list of calls may leave one out for a moment, as while it moves. */
const goneMs = 2500;
/** The provider still hears out what was said last. */
const hangUpMs = 2500;

interface StraightSessionNeeds extends VoiceMeans {
  call: Pick<StartedCall, 'callId' | 'holder'>;
  phase(phase: LivePhase): void;
  /** It ended by itself. */
  ended(reason?: string): void;
}

/**
 * A voice that this window hears straight from its provider. The runtime knows the provider's account and steers the
 * voice; single agents may speak with voices of their own beside it.
 */
export class StraightSession {
  #line: ProviderLine;
  readonly #agentLines = new Map<string, ProviderLine>();
  readonly #silence: MediaStreamTrack;
  #closed = false;
  #renewing = false;
  /** The agents whose own voices the runtime has silenced; an empty id for the call's. */
  readonly #cut = new Set<string>();
  #personSpeaks = false;
  #othersSpeak = false;
  #cough?: ReturnType<typeof setTimeout>;
  #soundAt = Number.NEGATIVE_INFINITY;
  #stop = () => {};

  constructor(private readonly needs: StraightSessionNeeds) {
    const { microphone, outlet } = needs;
    const [silence] = outlet.context.createMediaStreamDestination().stream.getAudioTracks();
    if (!silence || !microphone.track) throw new Error('This browser gives no sound.');
    this.#silence = silence;
    this.#line = this.#newLine(microphone.track);
  }

  async start(): Promise<void> {
    const { call, microphone } = this.needs;
    try {
      await this.#line.connect((sdp) => rpc.call('calls.voiceOffer', { callId: call.callId, sdp }));
    } catch (error) {
      this.#tellRuntime({ type: 'session.closed', reason: 'The device got no connection to it' });
      throw error;
    }
    if (this.#closed) throw new Error('The call ended while it started.');
    microphone.listener = {
      speech: (speaks) => this.#heard(speaks),
      changed: (track) => void this.#line.send(track),
      lost: () => this.#end('The microphone is gone.'),
    };
    const measuring = setInterval(() => this.#measure(), measureMs);
    this.#stop = together(
      () => clearInterval(measuring),
      rpc.on('calls.voiceControl', ({ callId, event }) => callId === call.callId && this.#control(event)),
      this.#followCall(),
      onLongLoss(() => this.#end(lostText)),
    );
    this.needs.phase('listening');
  }

  /** Nobody hears it any more. What was said last, the provider still hears out. */
  async close(): Promise<void> {
    if (this.#closed) return;
    this.#closed = true;
    this.#stop();
    clearTimeout(this.#cough);
    for (const agentId of [...this.#agentLines.keys()]) this.#closeAgent(agentId);
    clearLevels();
    this.#line.voice.hush(true);
    await this.#line.send(this.#silence).catch(() => {});
    await new Promise((resolve) => setTimeout(resolve, hangUpMs));
    this.#line.close();
  }

  /**
   * The provider does not hear them, and would speak on. Only the answer of now makes way: their window tells late when
   * they have ended, and the next one may be for them.
   */
  othersSpeak(on: boolean): void {
    clearTimeout(this.#cough);
    this.#makeWay(on);
    if (!on) return;
    this.#cough = setTimeout(() => {
      this.#tellRuntime({ type: 'tamsel.spoken_over' });
      // By then the runtime has silenced it.
      this.#cough = setTimeout(() => this.#makeWay(false), coughMs);
    }, coughMs);
  }

  #makeWay(on: boolean): void {
    this.#othersSpeak = on;
    this.#hush();
  }

  #end(reason?: string): void {
    if (this.#closed) return;
    void this.close();
    this.needs.ended(reason);
  }

  #newLine(track: MediaStreamTrack): ProviderLine {
    const line: ProviderLine = new ProviderLine(track, this.needs.outlet, () => {
      if (line !== this.#line) return;
      this.#tellRuntime({ type: 'session.closed', reason: 'Its connection on the device was lost' });
      this.#end(liveVoiceLine('ended', 'talker'));
    });
    return line;
  }

  #control(event: VoiceControl): void {
    if (event.type === 'tamsel.voice_ended') this.#end(event.reason);
    else if (event.type === 'tamsel.voice_taken') this.#end(callMovedReason);
    else if (event.type === 'tamsel.voice_renew') void this.#renew();
    else if (event.type === 'tamsel.mouth') {
      if (event.open) void this.#openAgent(event.agentId);
      else this.#closeAgent(event.agentId);
    } else {
      const { on, agentId = '' } = event;
      if (on) this.#cut.add(agentId);
      else this.#cut.delete(agentId);
      this.#hush();
    }
  }

  /** A voice that stays mute gets a new connection. The old one goes until that stands. */
  async #renew(): Promise<void> {
    const { call, microphone } = this.needs;
    if (this.#renewing || this.#closed || !microphone.track) return;
    this.#renewing = true;
    const line = this.#newLine(microphone.track);
    try {
      await line.connect((sdp) => rpc.call('calls.voiceOffer', { callId: call.callId, sdp, renew: true }));
      if (this.#closed) throw new Error('The call has ended.');
      this.#line.close();
      this.#line = line;
      if (microphone.track) void line.send(microphone.track);
      this.#hush();
    } catch {
      line.close();
    } finally {
      this.#renewing = false;
    }
  }

  /** Its connection hears nothing: only the call's own voice listens to the person. */
  async #openAgent(agentId: string): Promise<void> {
    if (this.#closed || this.#agentLines.has(agentId)) return;
    const { callId } = this.needs.call;
    const lost = () => {
      if (this.#agentLines.get(agentId) !== line) return;
      this.#closeAgent(agentId);
      this.#tellRuntime({ type: 'session.closed', reason: 'its connection on the device was lost' }, agentId);
    };
    const line = new ProviderLine(this.#silence.clone(), this.needs.outlet, lost);
    this.#agentLines.set(agentId, line);
    this.#hush();
    await line.connect((sdp) => rpc.call('calls.voiceOffer', { callId, sdp, agentId })).catch(lost);
  }

  #closeAgent(agentId: string): void {
    this.#agentLines.get(agentId)?.close();
    this.#agentLines.delete(agentId);
    this.#cut.delete(agentId);
  }

  #heard(speaks: boolean): void {
    this.#personSpeaks = personSpeaks.value = speaks;
    this.#hush();
    this.#tellRuntime({ type: speaks ? 'tamsel.speech_started' : 'tamsel.speech_stopped' });
  }

  /** Nobody talks over people. The provider notices them later than this window does, or never. */
  #hush(): void {
    const isSpokenOver = this.#personSpeaks || this.#othersSpeak;
    this.#line.voice.hush(this.#cut.has('') || isSpokenOver);
    for (const [agentId, line] of this.#agentLines) line.voice.hush(this.#cut.has(agentId) || isSpokenOver);
  }

  #tellRuntime(event: { type: string; reason?: string }, agentId?: string): void {
    // What waits for a lost link comes too late.
    if (!rpc.isOpen) return;
    const { callId } = this.needs.call;
    rpc.call('calls.voiceEvents', { callId, events: [event], ...(agentId && { agentId }) }).catch(() => {});
  }

  #measure(): void {
    const now = performance.now();
    const level = Math.max(...[this.#line, ...this.#agentLines.values()].map((line) => line.voice.level));
    voiceOutputLevels.queue(level, now, measureMs);
    if (level >= speechFrom) this.#soundAt = now;
    this.needs.phase(now - this.#soundAt < answerPauseMs ? 'speaking' : 'listening');
  }

  /** The call may end or go to another device without a word to this window. */
  #followCall(): () => void {
    const { callId, holder } = this.needs.call;
    let wasSeen = false;
    let gone: ReturnType<typeof setTimeout> | undefined;
    let backAt = Number.NEGATIVE_INFINITY;
    const onBack = rpc.onOpen(() => (backAt = performance.now()));
    const release = liveCalls.hold();
    const unfollow = effect(() => {
      const call = liveCalls.items.value.find((one) => one.callId === callId);
      if (call || !wasSeen) clearTimeout(gone);
      if (call) {
        wasSeen = true;
        gone = undefined;
        if (call.state === 'running' && call.holder && call.holder !== holder)
          queueMicrotask(() => this.#end(callMovedReason));
      } else if (wasSeen)
        // A runtime that was started anew has ended its calls.
        gone ??= setTimeout(() => this.#end(performance.now() - backAt < 2 * goneMs ? lostText : undefined), goneMs);
    });
    return together(release, unfollow, onBack, () => clearTimeout(gone));
  }
}
