import { callMovedReason } from '../../../common/calls/call-constants.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { allowedAccounts } from '../../../common/models/accounts/paid-use.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { IdleHangUp } from '../hub/idle-hang-up.ts';
import { mainVoice } from '../hub/live-call.ts';
import type { HeldVoice } from './held-voice.ts';
import type { HeldVoices } from './held-voices.ts';

const muteMs = 3 * secondMs;
const voiceDueMs = 10 * secondMs;
const mostConnections = 3;

export const audioPortKey = 'audio-port';

interface WatchNeeds {
  timers: Timers;
  voices: HeldVoices;
  /** A new main voice is being opened. */
  isOpening(callId: string): boolean;
  /** The voice must go. `isPersonsDoing`: and the person reads why. */
  drop(voice: HeldVoice, reason: string, isPersonsDoing?: boolean): void;
  /** The device that holds the call has brought up no voice. */
  voiceless(callId: string): void;
  hangUp(voice: HeldVoice, note: string): void;
}

/** Sees to it that no call is without a voice, and that no voice speaks to nobody. */
export class VoiceWatch {
  readonly #mutes = new Map<HeldVoice, unknown>();
  /** By call. */
  readonly #due = new Map<string, unknown>();
  readonly #idle: IdleHangUp;
  readonly #stops: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly needs: WatchNeeds,
  ) {
    const { bus, calls, clock } = services;
    this.#idle = new IdleHangUp(needs.timers, () => clock.now());
    this.#stops = [
      calls.log.onStart((_, callId) => this.expectVoice(callId)),
      bus.on('settings.updated', () => this.#endUnpaid()),
      bus.on('message.updated', (line) => {
        const record = callRecordOf(line);
        if (record) this.#followHolder(record);
      }),
    ];
    calls.live.hub.listen({
      ended: ({ id }) => {
        this.#idle.forget(id);
        this.#forgetDue(id);
      },
    });
  }

  /** The device that holds the call brings up its voice within this time, or the free one speaks. */
  expectVoice(callId: string): void {
    if (this.#due.has(callId)) return;
    const look = () => {
      this.#due.delete(callId);
      const { log } = this.services.calls;
      const isServed = this.needs.voices.get(callId) || log.holder(callId) === log.who(audioPortKey);
      if (!log.holds(callId) || isServed) return;
      if (this.needs.isOpening(callId)) this.expectVoice(callId);
      else this.needs.voiceless(callId);
    };
    this.#due.set(callId, this.needs.timers.set(look, voiceDueMs));
  }

  /** It was told something and has never been heard: it may have a dead line. */
  mute(voice: HeldVoice): void {
    if (this.#mutes.has(voice)) return;
    const { callId, key, leg } = voice.plan;
    const look = () => {
      this.#mutes.delete(voice);
      if (voice.isClosed || voice.hasSpoken) return;
      if (key !== mainVoice) this.needs.drop(voice, 'it stayed mute');
      else if (voice.connections >= mostConnections) this.services.log.warn('call voice stays mute', { callId });
      else leg.renew?.();
    };
    this.#mutes.set(voice, this.needs.timers.set(look, muteMs));
  }

  /** Nobody may talk to an empty room at the person's cost. */
  talk(voice: HeldVoice): void {
    const { callId, candidate } = voice.plan;
    const watch = this.#idle.watch(callId, {
      paid: candidate.offer.paid === 'api',
      say: (text) => voice.tell(text),
      end: (text) => this.needs.hangUp(voice, text),
    });
    voice.listeners.push({ heard: () => watch.heard(), closed: () => watch.stop() });
  }

  closed(voice: HeldVoice): void {
    this.needs.timers.clear(this.#mutes.get(voice));
    this.#mutes.delete(voice);
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    for (const callId of [...this.#due.keys()]) this.#forgetDue(callId);
  }

  /** Nobody hears a voice whose device has left the call, or has given it away. */
  #followHolder({ id, holderOut }: CallRecord): void {
    const { log } = this.services.calls;
    const voice = this.needs.voices.get(id);
    if (!voice || voice.transport === 'device-speech' || !log.holds(id)) return;
    if (!holderOut && log.holder(id) === log.who(voice.plan.leg.key)) return;
    for (const own of this.needs.voices.own(id)) own.close();
    voice.close(callMovedReason);
  }

  #endUnpaid(): void {
    const { settings, clock } = this.services;
    for (const voice of this.needs.voices.all()) {
      const { account, offer } = voice.plan.candidate;
      const mustEnd = account && offer.paid === 'api' && allowedAccounts(settings, [account], clock.now()).length === 0;
      if (mustEnd) this.needs.drop(voice, 'Paid use was switched off', true);
    }
  }

  #forgetDue(callId: string): void {
    this.needs.timers.clear(this.#due.get(callId));
    this.#due.delete(callId);
  }
}
