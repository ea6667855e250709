import { callMovedReason, type VoiceControl } from '../../../common/calls/call-constants.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { mainVoice } from '../hub/live-call.ts';
import type { HeldVoice, VoicePlan } from './held-voice.ts';
import type { HeldVoices } from './held-voices.ts';
import { type MissedVoice, noteInCall, noteVoiceFailure, otherVoiceNote } from './voice-failures.ts';

const voiceDueMs = 10 * secondMs;

interface EndNeeds {
  timers: Timers;
  voices: HeldVoices;
  /** A main voice for the call is on its way. */
  isOpening(callId: string): boolean;
  useTalker(callId: string): void;
  /** The call has agents to speak for. */
  isWanted(callId: string): boolean;
  /** The device that holds the call can read aloud. */
  mayUseTalker(callId: string): boolean;
}

/** What follows in a call when a voice of it ends. Nobody is left without one, and none speaks to nobody. */
export class VoiceEnds {
  /** Calls whose device is to bring up a voice. */
  readonly #due = new Map<string, unknown>();
  readonly #stops: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly needs: EndNeeds,
  ) {
    const { bus, calls } = services;
    this.#stops = [
      calls.log.onStart((_, callId) => this.#expectVoice(callId)),
      bus.on('message.updated', (line) => {
        const record = callRecordOf(line);
        if (record) this.#followHolder(record);
      }),
    ];
    calls.live.hub.listen({ ended: ({ id }) => this.#forget(id) });
  }

  /** The provider has ended it, or it must go. `isPersonsDoing`: and the person reads why. */
  dropped(voice: HeldVoice, reason?: string, isPersonsDoing = false): void {
    const { services, needs } = this;
    const { callId, chatId, key, candidate } = voice.plan;
    const { log } = services.calls;
    const engine = candidate.offer.id;
    const isSpeaking = needs.voices.get(callId) === voice && log.holds(callId);
    if (!isSpeaking || engine === 'talker') {
      if (key !== mainVoice) services.log.info('call mouth ended', { callId, agentId: key, reason });
      voice.close(reason);
      return;
    }
    if (reason) noteVoiceFailure(services, 'call voice ended', { chatId, callId, engine }, reason);
    const hasTalker = needs.mayUseTalker(callId);
    const text = otherVoiceNote(undefined, isPersonsDoing ? reason : undefined, hasTalker ? 'talker' : undefined);
    needs.voices.close(callId, text);
    if (reason || hasTalker) noteInCall(services, voice.plan, text);
    if (hasTalker) this.#fallBack(callId, text);
  }

  /** No live voice connected. */
  missed({ callId, chatId }: Pick<VoicePlan, 'callId' | 'chatId'>, first: MissedVoice | undefined): void {
    const { services, needs } = this;
    const hasTalker = needs.mayUseTalker(callId);
    const text = first && otherVoiceNote(first.engine, first.why, hasTalker ? 'talker' : undefined);
    if (text) noteInCall(services, { callId, chatId }, text);
    if (hasTalker) needs.useTalker(callId);
    else needs.voices.close(callId);
  }

  hangUp({ plan }: HeldVoice, text: string): void {
    noteInCall(this.services, plan, text);
    this.needs.voices.close(plan.callId, text);
    this.services.calls.log.end(plan.callId);
  }

  closed(voice: HeldVoice, reason?: string): void {
    const { callId, key } = voice.plan;
    const { log, talker } = this.services.calls;
    if (!this.needs.voices.remove(voice)) return;
    if (key !== mainVoice) {
      // A new one of the same agent may stand on the device already.
      if (reason !== callMovedReason) this.#tellPage(callId, { type: 'tamsel.mouth', agentId: key, open: false });
    } else if (log.holds(callId)) {
      if (voice.transport === 'device-speech') talker.ended(callId);
      this.#expectVoice(callId);
    }
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    for (const callId of [...this.#due.keys()]) this.#forget(callId);
  }

  /** The device that holds the call brings up its voice within this time, or the free one speaks. */
  #expectVoice(callId: string): void {
    if (this.#due.has(callId)) return;
    const look = () => {
      this.#due.delete(callId);
      const { log } = this.services.calls;
      if (!log.holds(callId) || this.needs.voices.get(callId) || !this.needs.isWanted(callId)) return;
      if (this.needs.isOpening(callId)) this.#expectVoice(callId);
      else if (this.needs.mayUseTalker(callId)) this.#fallBack(callId, otherVoiceNote(undefined, undefined, 'talker'));
    };
    this.#due.set(callId, this.needs.timers.set(look, voiceDueMs));
  }

  #forget(callId: string): void {
    this.needs.timers.clear(this.#due.get(callId));
    this.#due.delete(callId);
  }

  #fallBack(callId: string, reason: string): void {
    this.needs.useTalker(callId);
    this.#tellPage(callId, { type: 'tamsel.voice_ended', reason });
  }

  /** Nobody hears a live voice whose device has left the call, or has given it away. */
  #followHolder({ id, holderOut }: CallRecord): void {
    const { log } = this.services.calls;
    const voice = this.needs.voices.get(id);
    if (!voice || voice.transport === 'device-speech' || !log.holds(id)) return;
    if (holderOut || log.holder(id) !== log.who(voice.plan.leg.key)) this.needs.voices.close(id, callMovedReason);
  }

  #tellPage(callId: string, event: VoiceControl): void {
    this.services.bus.emit('calls.voiceControl', { callId, event });
  }
}
