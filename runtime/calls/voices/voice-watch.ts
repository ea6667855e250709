import { allowedAccounts } from '../../../common/models/accounts/paid-use.ts';
import type { VoiceCandidate } from '../../../common/records/voice-offer.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { IdleHangUp } from '../hub/idle-hang-up.ts';
import { mainVoice } from '../hub/live-call.ts';
import type { HeldVoice } from './held-voice.ts';
import type { HeldVoices } from './held-voices.ts';
import type { VoiceEnds } from './voice-ends.ts';

const muteMs = 3 * secondMs;
const mostConnections = 3;

interface WatchNeeds {
  timers: Timers;
  voices: HeldVoices;
  ends: VoiceEnds;
}

/** Notices live voices that nobody hears, that talk to nobody, or that may not be paid any more. */
export class VoiceWatch {
  readonly #mutes = new Map<HeldVoice, unknown>();
  /** By call: somebody in it has spoken. */
  readonly #talks = new Map<string, () => void>();
  readonly #idle: IdleHangUp;
  readonly #stops: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly needs: WatchNeeds,
  ) {
    const { bus, calls, clock, host } = services;
    this.#idle = new IdleHangUp(needs.timers, () => clock.now());
    this.#stops = [
      bus.on('settings.updated', () => this.#endUnpaid()),
      bus.on('account.upserted', () => this.#endUnpaid()),
      bus.on('account.removed', () => this.#endUnpaid()),
      // Not all of them are heard by the voice: what others say comes as a line.
      bus.on('message.created', ({ authorKind, meta: { call } }) => {
        if (authorKind === 'human' && call) this.#talks.get(call.id)?.();
      }),
      host.onPower((event) => {
        if (event === 'suspend') for (const voice of needs.voices.all()) voice.close();
      }),
    ];
    calls.live.hub.listen({ ended: ({ id }) => void this.#talks.delete(id) });
  }

  /** No voice talks to an empty room, and no microphone of a forgotten call stays on. */
  talk(voice: HeldVoice): void {
    // The call may have ended as it opened.
    if (voice.isClosed) return;
    const { callId, candidate } = voice.plan;
    const watch = this.#idle.watch({
      paidSince: candidate.offer.paid === 'api' ? this.#paidSince(callId) : undefined,
      say: (text) => voice.tell(text),
      end: (text) => this.needs.ends.hangUp(voice, text),
    });
    this.#talks.set(callId, watch.heard);
    voice.listeners.push({ heard: watch.heard, closed: watch.stop });
  }

  /** It was told something and has never been heard: it may have a dead line. */
  mute(voice: HeldVoice): void {
    if (this.#mutes.has(voice)) return;
    const { callId, key, leg } = voice.plan;
    const look = () => {
      this.#mutes.delete(voice);
      if (voice.isClosed || voice.hasSpoken) return;
      if (key !== mainVoice) this.needs.ends.dropped(voice, 'it stayed mute');
      else if (voice.connections >= mostConnections) this.services.log.warn('call voice stays mute', { callId });
      else {
        this.services.log.info('call voice mute: renewing its session', { callId });
        leg.renew?.();
      }
    };
    this.#mutes.set(voice, this.needs.timers.set(look, muteMs));
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    for (const timer of this.#mutes.values()) this.needs.timers.clear(timer);
  }

  /** The hour runs on when the call moves to another PC, and when this one starts again. */
  #paidSince(callId: string): number {
    const { calls, clock } = this.services;
    const now = clock.now();
    const record = calls.log.write(callId, (one) => (one.paidSince === undefined ? { ...one, paidSince: now } : one));
    // The other PC's clock may be ahead.
    return Math.min(record?.paidSince ?? now, now);
  }

  #endUnpaid(): void {
    for (const voice of this.needs.voices.all()) {
      const why = this.#whyUnpaid(voice.plan.candidate);
      if (why) this.needs.ends.dropped(voice, `${why} was switched off`, true);
    }
  }

  #whyUnpaid({ account, offer }: VoiceCandidate): string | undefined {
    const { settings, clock, accounts } = this.services;
    if (!account) return undefined;
    if (!accounts.get(account.id)?.enabled) return 'Its account';
    if (offer.paid !== 'api') return undefined;
    if (settings.get().voice.realtime !== 'auto') return 'Realtime voice';
    return allowedAccounts(settings, [account], clock.now()).length === 0 ? 'Paid use' : undefined;
  }
}
