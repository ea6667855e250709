import { callMovedReason, type VoiceControl } from '../../../common/calls/call-constants.ts';
import { isOnlyAccountName } from '../../../common/dictation/account-words.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { VoiceTransport } from '../../../common/records/call.ts';
import type { VoiceEngineId, VoiceOffer } from '../../../common/records/voice-offer.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { accountTerms } from '../../media/hearing/dictation-context.ts';
import type { Services } from '../../services.ts';
import type { CallSeat } from '../call-seat.ts';
import { mainVoice } from '../hub/live-call.ts';
import type { HeldVoice, VoiceLeg } from './held-voice.ts';
import { HeldVoices } from './held-voices.ts';
import { voiceCandidates } from './voice-candidates.ts';
import type { VoiceCandidate, VoiceEvents } from './voice-engine.ts';
import { voiceEngineFor } from './voice-engine-for.ts';
import { noteVoiceFailure, otherVoiceNote } from './voice-failures.ts';
import { autoVoice, type OfferedVoices, offeredVoices, voiceTransports } from './voice-offers.ts';
import { VoiceOpener } from './voice-opener.ts';
import type { Opening } from './voice-plan.ts';
import { audioPortKey, VoiceWatch } from './voice-watch.ts';

const eventsRelayed = 200;

interface VoiceChoice {
  engine: VoiceEngineId;
  transport: VoiceTransport;
  offer: VoiceOffer;
}

/** The voices of the calls that this PC holds: which one speaks, on which device, and what follows when it fails. */
export class VoiceHub {
  readonly #voices = new HeldVoices();
  readonly #opener: VoiceOpener;
  /** Calls in which no live voice came up. */
  readonly #free = new Set<string>();
  readonly #watch: VoiceWatch;
  readonly #unfollow: () => void;

  constructor(
    private readonly services: Services,
    timers: Timers = unrefTimers,
  ) {
    const { calls } = services;
    this.#opener = new VoiceOpener(services, this.#voices, {
      log: services.log,
      isSpeech: (text) => text.trim() !== '' && !isOnlyAccountName(text, accountTerms(services)),
      dropped: (voice, reason) => this.#drop(voice, reason),
      mute: (voice) => this.#watch.mute(voice),
      closed: (voice, reason) => this.#closed(voice, reason),
    });
    this.#watch = new VoiceWatch(services, {
      ...{ timers, voices: this.#voices },
      isOpening: (callId) => this.#opener.isBusy(callId),
      drop: (voice, reason, isPersonsDoing) => this.#drop(voice, reason, isPersonsDoing),
      voiceless: (callId) => this.useTalker(callId),
      hangUp: (voice, note) => this.#hangUp(voice, note),
    });
    this.#unfollow = calls.log.onStart((_, callId) => {
      if (this.usesTalker(callId)) this.useTalker(callId);
    });
    calls.live.hub.listen({
      ended: ({ id }) => {
        this.end(id);
        this.#free.delete(id);
      },
    });
  }

  candidates(): VoiceCandidate[] {
    const open = this.#voices.all().map(({ plan: { candidate } }) => ({
      engine: candidate.offer.id,
      accountId: candidate.account?.id,
    }));
    return voiceCandidates(this.services, open);
  }

  engines(): OfferedVoices {
    return offeredVoices(this.candidates(), this.services.settings.get().voice.engine);
  }

  /** The voice that a device brings up for a new call: the wished one when it can run. */
  choice(wished?: VoiceEngineId): VoiceChoice | undefined {
    const offers = this.candidates().flatMap(({ offer }) => (offer.available ? offer : []));
    const offer = offers.find(({ id }) => id === wished) ?? offers[0];
    return offer && { engine: offer.id, transport: voiceTransports[offer.id], offer };
  }

  /** The free voice speaks in the call, or will. */
  usesTalker(callId: string): boolean {
    const voice = this.main(callId);
    if (voice) return voice.transport === 'device-speech';
    return this.#free.has(callId) || autoVoice(this.candidates()) === 'talker';
  }

  main(callId: string): HeldVoice | undefined {
    return this.#voices.get(callId);
  }

  /** The leg of a device that plays the sound in its page. */
  pageLeg(callId: string, { key, name }: Pick<CallSeat, 'key' | 'name'>): VoiceLeg {
    return {
      ...{ key, name, source: 'person-mic' },
      cut: (on, agentId) => this.#tellPage(callId, { type: 'tamsel.output_cut', on, ...(agentId && { agentId }) }),
      renew: () => this.#tellPage(callId, { type: 'tamsel.voice_renew' }),
    };
  }
  /** A device offers a line to the provider, and gets the provider's answer for the first voice that takes it. */
  async connect(callId: string, leg: VoiceLeg, sdp: string, ownOf?: string) {
    const chatId = this.#requireHolder(callId, leg.key);
    const others = this.#voices.own(callId).filter(({ plan }) => plan.key !== ownOf);
    // Agents' own voices are heard beside the main one, on the same device.
    if (!ownOf) for (const own of others) own.close();
    const mayHaveOwn = this.main(callId)?.transport === 'webrtc' && others.length === 0;
    const lines = this.candidates().filter(({ offer }) => offer.available && voiceTransports[offer.id] === 'webrtc');
    const able = ownOf ? lines.filter(({ offer }) => mayHaveOwn && offer.paid === 'plan') : lines;
    const { opened, missed, error } = await this.#opener.openFirst(able, { chatId, callId, leg, ownOf }, sdp);
    if (opened) {
      const engine = opened.voice.plan.candidate.offer.id;
      if (!ownOf) this.#watch.talk(opened.voice);
      if (missed) this.note(chatId, otherVoiceNote(missed.engine, missed.why, engine));
      return { sdp: opened.answer, engine };
    }
    if (!ownOf) {
      const hasTalker = leg.key !== audioPortKey;
      if (missed) this.note(chatId, otherVoiceNote(missed.engine, missed.why, hasTalker ? 'talker' : undefined));
      if (hasTalker) this.useTalker(callId);
      else this.main(callId)?.close();
    }
    if (error instanceof OstrelError) throw error;
    const what = ownOf ? 'this mouth' : 'this call';
    throw new OstrelError('unavailable', `No live voice engine can take ${what} now.`);
  }

  /** The voice stayed mute: the same one on a new line. */
  async renew(callId: string, leg: VoiceLeg, sdp: string): Promise<{ sdp: string; engine: VoiceEngineId }> {
    this.#requireHolder(callId, leg.key);
    const voice = this.main(callId) ?? noVoice(callId);
    const engine = voiceEngineFor(this.services, voice.plan);
    return { sdp: await voice.connect(engine, sdp), engine: engine.id };
  }

  /** A voice whose sound flows through this runtime. */
  async openSocket(candidate: VoiceCandidate, opening: Opening, listener: Partial<VoiceEvents>, signal: AbortSignal) {
    const { callId, leg } = opening;
    const { log } = this.services.calls;
    if (log.holder(callId) !== log.who(leg.key)) {
      const message =
        'This call\'s voice is on another device: you are in the call, and "Move call here" brings the voice to this one.';
      throw new OstrelError('conflict', message, { details: { callId } });
    }
    const { voice } = await this.#opener.open(candidate, opening, { listener, signal });
    this.#watch.talk(voice);
    return voice;
  }

  /** From now on the free voice speaks in the call. */
  useTalker(callId: string): void {
    const { log, talker, live } = this.services.calls;
    if (!log.holds(callId)) return;
    this.#opener.giveUp(callId);
    if (this.main(callId)?.transport !== 'device-speech') this.end(callId);
    this.#free.add(callId);
    talker.started(live.hub.need(callId).state.conversationId, callId);
  }

  /** The free voice has begun, and takes its place in the call. */
  holdTalker(chatId: string, callId: string): void {
    const { calls, log } = this.services;
    const talker = this.candidates().find(({ offer }) => offer.id === 'talker');
    if (!talker || this.main(callId) || !calls.log.holds(callId)) return;
    const leg: VoiceLeg = { key: 'device', name: 'Call', source: 'person-mic', cut() {} };
    const open = () => this.#opener.open(talker, { chatId, callId, leg });
    void guardedAsync(log, 'call talker voice not attached', open, { callId });
  }

  /** What the provider told the device that holds the line. */
  relayed(callId: string, key: string, events: readonly unknown[], ownOf = mainVoice): void {
    this.#requireHolder(callId, key);
    const voice = this.#voices.get(callId, ownOf) ?? noVoice(callId);
    for (const event of events.slice(0, eventsRelayed)) voice.feed(event);
  }

  /** The call has no voice any more. */
  end(callId: string, reason?: string): void {
    for (const own of this.#voices.own(callId)) own.close(reason);
    this.main(callId)?.close(reason);
  }

  stop(): void {
    this.#unfollow();
    this.#watch.stop();
    for (const voice of this.#voices.all()) voice.close();
  }

  note(chatId: string, text: string): void {
    const { chats, log } = this.services;
    guarded(log, 'call voice note not posted', () => chats.status(chatId, { type: 'note', text }), { chatId });
  }

  /** The provider ended it, or it must go. The free voice speaks on. */
  #drop(voice: HeldVoice, reason?: string, isPersonsDoing = false): void {
    const { callId, chatId, key, leg, candidate } = voice.plan;
    const { log } = this.services.calls;
    const engine = candidate.offer.id;
    const isSpeaking = this.main(callId) === voice && log.holds(callId);
    if (!isSpeaking || engine === 'talker') {
      if (key !== mainVoice) this.services.log.info('call mouth ended', { callId, agentId: key, reason });
      voice.close(reason);
      return;
    }
    if (reason) noteVoiceFailure(this.services, 'call voice ended', { chatId, callId, engine }, reason);
    const hasTalker = leg.key !== audioPortKey;
    const text = otherVoiceNote(undefined, isPersonsDoing ? reason : undefined, hasTalker ? 'talker' : undefined);
    this.end(callId, text);
    if (reason || hasTalker) this.note(chatId, text);
    if (!hasTalker) return;
    this.useTalker(callId);
    this.#tellPage(callId, { type: 'tamsel.voice_ended', reason: text });
  }

  #hangUp({ plan: { callId, chatId } }: HeldVoice, text: string): void {
    this.note(chatId, text);
    this.end(callId, text);
    this.services.calls.log.end(callId);
  }

  #closed(voice: HeldVoice, reason?: string): void {
    const { callId, chatId, key, leg } = voice.plan;
    const { log, talker } = this.services.calls;
    this.#watch.closed(voice);
    if (!this.#voices.remove(voice)) return;
    if (key !== mainVoice) {
      const isReplaced = reason === callMovedReason;
      if (!isReplaced && leg.key !== audioPortKey)
        this.#tellPage(callId, { type: 'tamsel.mouth', agentId: key, open: false });
    } else if (log.holds(callId)) {
      if (voice.transport === 'device-speech') talker.ended(chatId, callId, false);
      this.#watch.expectVoice(callId);
    }
  }

  /** Gives the call's chat. */
  #requireHolder(callId: string, key: string): string {
    const { log } = this.services.calls;
    const details = { callId };
    const running = log.running().find((call) => call.callId === callId);
    if (!running) throw new OstrelError('not_found', 'The call is not running.', { details });
    if (log.holder(callId) !== log.who(key))
      throw new OstrelError('forbidden', "Another device holds this call's audio.", { details });
    return running.conversationId;
  }

  #tellPage(callId: string, event: VoiceControl): void {
    this.services.bus.emit('calls.voiceControl', { callId, event });
  }
}

function noVoice(callId: string): never {
  throw new OstrelError('not_found', 'No live voice runs in this call.', { details: { callId } });
}
