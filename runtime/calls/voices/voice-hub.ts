import { attempt } from '../../../common/attempt.ts';
import { withLiveVoice } from '../../../common/calls/record-changes.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { StartedCall } from '../../../common/methods/calls.ts';
import { allowedAccounts } from '../../../common/models/accounts/paid-use.ts';
import type { VoiceCandidate, VoiceEngineId } from '../../../common/records/voice-offer.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { pickedVoice, voiceCandidates } from '../../models/voices/voice-candidates.ts';
import {
  autoVoice,
  type OfferedVoices,
  offeredVoices,
  voiceChoice,
  voiceTraits,
} from '../../models/voices/voice-offers.ts';
import type { Services } from '../../services.ts';
import { IdleHangUp } from '../hub/idle-hang-up.ts';
import { mainVoice } from '../hub/live-call.ts';
import { boundCall, boundLiveCall } from '../words/nearby-words.ts';
import { callAgentsOf, voiceAgentOf } from '../words/voice-agent.ts';
import type { HeldVoice, VoiceLeg } from './held-voice.ts';
import { HeldVoices } from './held-voices.ts';
import { VoiceEnds } from './voice-ends.ts';
import type { VoiceEvents } from './voice-engine.ts';
import { voiceEngineFor } from './voice-engine-for.ts';
import { type MissedVoice, noteInCall, otherVoiceNote } from './voice-failures.ts';
import { anyDevice, VoiceOpener } from './voice-opener.ts';
import type { Opening } from './voice-plan.ts';

/** It hears and speaks for programs, which read nothing aloud. */
export const audioPortKey = 'audio-port';

const eventsRelayed = 200;
const muteMs = 3 * secondMs;
const mostConnections = 3;

/** The voices of the calls that this PC holds: which one speaks, on which device, and what follows when it fails. */
export class VoiceHub {
  readonly #voices = new HeldVoices();
  readonly #opener: VoiceOpener;
  readonly #ends: VoiceEnds;
  readonly #watch: VoiceWatch;
  /** Calls in which no live voice came up. */
  readonly #free = new Set<string>();
  readonly #unfollow: () => void;

  constructor(
    private readonly services: Services,
    timers: Timers,
  ) {
    const voices = this.#voices;
    const { calls } = services;
    this.#opener = new VoiceOpener(
      services,
      voices,
      {
        dropped: (voice, reason) => this.#ends.dropped(voice, reason),
        mute: (voice) => this.#watch.mute(voice),
        closed: (voice, reason) => {
          this.#ends.closed(voice, reason);
          this.#tellOthers(voice.plan.callId);
        },
      },
      timers,
    );
    this.#ends = new VoiceEnds(services, {
      timers,
      voices,
      isOpening: (callId) => this.#opener.isBusy(callId),
      useTalker: (callId) => this.useTalker(callId),
      isWanted: (callId) => this.#hasAgents(this.#chatOf(callId)),
      mayUseTalker: (callId) => calls.log.holder(callId) !== calls.log.who(audioPortKey),
    });
    this.#watch = new VoiceWatch(services, { timers, voices, ends: this.#ends });
    this.#unfollow = calls.log.onStart((_, callId) => {
      this.#tellOthers(callId);
      if (this.usesTalker(callId)) this.useTalker(callId);
    });
    calls.live.hub.listen({
      ended: ({ id }) => {
        voices.close(id);
        this.#free.delete(id);
      },
    });
  }

  /** `instead`: for a call whose main voice makes room. */
  candidates(instead?: string): VoiceCandidate[] {
    const leaves = instead === undefined ? undefined : this.main(instead);
    const stay = this.#voices.all().filter((voice) => voice !== leaves);
    return voiceCandidates(
      this.services,
      stay.map(({ plan }) => plan.candidate),
    );
  }

  /** For a call in that chat. */
  engines(chatId: string): OfferedVoices {
    const offered = offeredVoices(this.candidates(), pickedVoice(this.services));
    return this.#staysFree(chatId) ? { engines: offered.engines, auto: 'talker' } : offered;
  }

  /** The voice that a device brings up for a new call: the wished one when it can run. */
  choice(callId: string, wished?: VoiceEngineId): StartedCall['voice'] {
    return voiceChoice(this.candidates(), wished ?? (this.#staysFree(this.#chatOf(callId)) ? 'talker' : undefined));
  }

  /** The free voice speaks in the call, or will. */
  usesTalker(callId: string): boolean {
    const voice = this.main(callId);
    if (voice) return voice.transport === 'device-speech';
    const isFree = this.#free.has(callId) || autoVoice(this.candidates()) === 'talker';
    return isFree || this.#staysFree(this.#chatOf(callId));
  }

  main(callId: string): HeldVoice | undefined {
    return this.#voices.get(callId);
  }

  /** A device offers a line to the provider, and gets the provider's answer for the first voice that takes it. */
  async connect(callId: string, leg: VoiceLeg, sdp: string, ownOf?: string) {
    const call = { callId, chatId: requireHolder(this.services, callId, leg.key) };
    const others = this.#voices.own(callId).filter(({ plan }) => plan.key !== ownOf);
    const mayHaveOwn = this.main(callId)?.transport === 'webrtc' && others.length === 0;
    const isLine = ({ offer }: VoiceCandidate) => offer.available && voiceTraits[offer.id].transport === 'webrtc';
    const lines = this.candidates(ownOf ? undefined : callId).filter(isLine);
    const able = ownOf ? lines.filter(({ offer }) => mayHaveOwn && offer.paid === 'plan') : lines;
    const { opened, missed, error } = await this.#opener.openFirst(able, { ...call, leg, ownOf }, sdp);
    if (opened) {
      const { offer } = opened.voice.plan.candidate;
      if (ownOf && missed) noteInCall(this.services, call, otherVoiceNote(missed.engine, missed.why, offer.id));
      if (!ownOf) this.#speaks(opened.voice, missed);
      return { sdp: opened.answer, engine: offer.id };
    }
    if (!ownOf) this.#ends.missed(call, missed);
    if (error instanceof OstrelError) throw error;
    const what = ownOf ? 'this mouth' : 'this call';
    throw new OstrelError('unavailable', `No live voice engine can take ${what} now.`);
  }

  /** The voice stayed mute: the same one on a new line. */
  async renew(callId: string, leg: VoiceLeg, sdp: string): Promise<{ sdp: string; engine: VoiceEngineId }> {
    requireHolder(this.services, callId, leg.key);
    const main = this.main(callId);
    const voice = requireVoice(main?.transport === 'webrtc' ? main : undefined, callId);
    const answer = await voice.connect(voiceEngineFor(this.services, voice.plan), sdp);
    return { sdp: answer, engine: voice.plan.candidate.offer.id };
  }

  /** A voice whose sound flows through this runtime. */
  async openSocket(candidate: VoiceCandidate, opening: Opening, listener: Partial<VoiceEvents>, signal: AbortSignal) {
    const { voice } = await this.#opener.open(candidate, opening, { listener, signal });
    this.#speaks(voice);
    return voice;
  }

  /** From now on the free voice speaks in the call. */
  useTalker(callId: string): void {
    const { log, talker, live } = this.services.calls;
    const main = this.main(callId);
    const isComing = !main && talker.in(callId) !== undefined;
    if (!log.holds(callId) || isComing) return;
    this.#opener.giveUp(callId);
    if (main?.transport !== 'device-speech') this.#voices.close(callId);
    this.#free.add(callId);
    talker.started(live.hub.need(callId).state.conversationId, callId);
  }

  /** The free voice has begun, and takes its place in the call. */
  holdTalker(chatId: string, callId: string): void {
    const { calls, log } = this.services;
    const talker = this.candidates().find(({ offer }) => offer.id === 'talker');
    if (!talker || this.main(callId) || !calls.log.holds(callId)) return;
    const leg: VoiceLeg = { key: anyDevice, name: 'Call', source: 'person-mic', cut() {} };
    const open = async () => {
      try {
        const { voice } = await this.#opener.open(talker, { chatId, callId, leg });
        this.#watch.talk(voice);
      } catch (error) {
        calls.talker.ended(callId);
        throw error;
      }
    };
    void guardedAsync(log, 'call talker voice not attached', open, { callId });
  }

  /** What the provider told the device that holds the line. */
  relayed(callId: string, key: string, events: readonly unknown[], ownOf = mainVoice): void {
    requireHolder(this.services, callId, key);
    const voice = requireVoice(this.#voices.get(callId, ownOf), callId);
    for (const event of events.slice(0, eventsRelayed)) voice.feed(event);
  }

  stop(): void {
    this.#unfollow();
    this.#ends.stop();
    this.#watch.stop();
    for (const voice of this.#voices.all()) voice.close();
  }

  #staysFree(chatId: string): boolean {
    return !this.#hasAgents(chatId) || this.#staysNearby(chatId);
  }

  /** People among themselves hear each other, and a live voice would have nobody to speak for. */
  #hasAgents(chatId: string): boolean {
    const call = this.services.calls.live.hub.ofChat(chatId);
    if (call) return call.state.agents.some(({ role }) => role !== 'out');
    // A call of the whole company has no chat yet.
    return chatId === '' || callAgentsOf(this.services, chatId).length > 0;
  }

  /** A live voice is no model nearby: agents that work on such ones alone speak by it only when the person chose it. */
  #staysNearby(chatId: string): boolean {
    const { services } = this;
    if (pickedVoice(services) !== 'auto') return false;
    const call = services.calls.live.hub.ofChat(chatId);
    const bound = call
      ? boundLiveCall(services, call.state)
      : boundCall(services, chatId, [attempt(() => voiceAgentOf(services, chatId)) ?? '']);
    return bound.nearby === true;
  }

  #chatOf(callId: string): string {
    return this.services.calls.live.hub.get(callId)?.state.conversationId ?? '';
  }

  /** `missed`: one that should speak instead, and did not connect. */
  #speaks(voice: HeldVoice, missed?: MissedVoice): void {
    const { chatId, callId, candidate } = voice.plan;
    this.#free.delete(callId);
    this.#watch.talk(voice);
    this.#tellOthers(callId);
    const instead = missed ?? this.#passedOver(voice);
    const note = instead && otherVoiceNote(instead.engine, instead.why, candidate.offer.id);
    // A voice that was passed over is passed over again when the device connects anew.
    const isKnown = !missed && this.services.calls.log.record(chatId, callId)?.lines.some(({ text }) => text === note);
    if (note && !isKnown) noteInCall(this.services, voice.plan, note);
  }

  /** Another voice should speak, and cannot: this one may cost money by the minute, as the other does not. */
  #passedOver({ plan: { callId } }: HeldVoice): MissedVoice | undefined {
    const { engines, expected } = offeredVoices(this.candidates(callId), pickedVoice(this.services));
    const wanted = engines.find(({ id }) => id === expected);
    return wanted && !wanted.available ? { engine: wanted.id, why: wanted.why } : undefined;
  }

  /** People at other PCs hear the agents by it, or read them aloud themselves. */
  #tellOthers(callId: string): void {
    const { log } = this.services.calls;
    const { transport = 'device-speech' } = this.main(callId) ?? {};
    if (log.holds(callId)) log.write(callId, (record) => withLiveVoice(record, transport !== 'device-speech'));
  }
}

/** Gives the chat of a running call whose sound the device has. */
function requireHolder({ calls: { log } }: Services, callId: string, key: string): string {
  const details = { callId };
  const running = log.running().find((call) => call.callId === callId);
  if (!running) throw new OstrelError('not_found', 'The call is not running.', { details });
  if (log.holder(callId) !== log.who(key))
    throw new OstrelError('forbidden', "Another device holds this call's audio.", { details });
  return running.conversationId;
}

function requireVoice(voice: HeldVoice | undefined, callId: string): HeldVoice {
  if (voice) return voice;
  throw new OstrelError('not_found', 'No live voice runs in this call.', { details: { callId } });
}

interface WatchNeeds {
  timers: Timers;
  voices: HeldVoices;
  ends: VoiceEnds;
}

/** Notices live voices that nobody hears, that talk to nobody, or that may not be paid any more. */
class VoiceWatch {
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
    const { calls } = this.services;
    const { callId, candidate } = voice.plan;
    const watch = this.#idle.watch({
      paidSince: candidate.offer.paid === 'api' ? this.#paidSince(callId) : undefined,
      isSpeaking: () => calls.live.hub.get(callId)?.speakingOrder.speaking !== undefined,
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
