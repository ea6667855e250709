import { callMovedReason, type VoiceControl } from '../../../common/calls/call-constants.ts';
import { isCallRecord } from '../../../common/chats/call-lines.ts';
import { OstrelError } from '../../../common/errors.ts';
import { allowedAccounts } from '../../../common/models/accounts/paid-use.ts';
import type { CallVoice, VoiceTransport } from '../../../common/records/call.ts';
import type { VoiceEngineId, VoiceOffer } from '../../../common/records/voice-offer.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { CallSeat } from '../call-seat.ts';
import { IdleHangUp } from '../hub/idle-hang-up.ts';
import { mainVoice } from '../hub/live-call.ts';
import { briefText, voiceBrief } from '../words/brief/voice-brief.ts';
import { voiceAgentOf } from '../words/voice-agent.ts';
import { HeldVoice, type VoiceLeg } from './held-voice.ts';
import { outsideEvents, outsideVoice } from './outside-voice.ts';
import { spokenLines } from './spoken-lines.ts';
import { voiceCandidates } from './voice-candidates.ts';
import { isPersonSource, voiceConfig } from './voice-config.ts';
import type { VoiceCandidate, VoiceEngine, VoiceEvents } from './voice-engine.ts';
import { voiceEngineFor } from './voice-engine-for.ts';
import { noteVoiceFailure, otherVoiceNote } from './voice-failures.ts';
import { autoVoice, voiceTransports } from './voice-offers.ts';

const muteMs = 3 * secondMs;
const moveMs = 10 * secondMs;
const mostRenewals = 2;
const eventsRelayed = 200;

export const audioPortKey = 'audio-port';

interface Opening {
  chatId: string;
  callId: string;
  leg: VoiceLeg;
  /** For an agent's own voice beside the main one. */
  ownOf?: string;
}

interface VoiceChoice {
  engine: VoiceEngineId;
  transport: VoiceTransport;
  offer: VoiceOffer;
}

type OpenEngine = (candidate: VoiceCandidate, opening: Opening & { agentId: string }) => VoiceEngine;

/** The voices of the calls that this PC holds: which one speaks, on which device, and what follows when it fails. */
export class VoiceHub {
  /** By call, then by the agent whose own voice it is. */
  readonly #held = new Map<string, Map<string, HeldVoice>>();
  readonly #mutes = new WeakMap<HeldVoice, unknown>();
  readonly #moving = new WeakMap<HeldVoice, unknown>();
  readonly #idle: IdleHangUp;
  readonly #engineFor: OpenEngine;
  readonly #stops: (() => void)[];

  constructor(
    private readonly services: Services,
    { timers = unrefTimers, engineFor }: { timers?: Timers; engineFor?: OpenEngine } = {},
  ) {
    this.#timers = timers;
    this.#idle = new IdleHangUp(timers, () => services.clock.now());
    this.#engineFor =
      engineFor ??
      ((candidate, { chatId, callId, agentId, leg }) =>
        voiceEngineFor(services, candidate, {
          ...{ chatId, callId, agentId },
          onAudio: (pcm) => leg.onAudio?.(pcm),
          mute: (on) => leg.cut(on),
        }));
    const { calls, bus } = services;
    calls.live.hub.listen({ ended: ({ id }) => this.end(id) });
    this.#stops = [
      calls.log.onStart((chatId, callId) => {
        if (this.usesTalker(callId)) calls.talker.started(chatId, callId);
      }),
      bus.on('settings.updated', () => this.#endUnpaid()),
      bus.on('message.updated', (line) => {
        if (isCallRecord(line) && line.meta.call) this.#followHolder(line.meta.call.id);
      }),
    ];
  }
  readonly #timers: Timers;

  candidates(): VoiceCandidate[] {
    const open = this.#all().map(({ plan: { candidate } }) => ({
      engine: candidate.offer.id,
      accountId: candidate.account?.id,
    }));
    return voiceCandidates(this.services, open);
  }

  engines(): { engines: VoiceOffer[]; auto: VoiceEngineId; expected?: VoiceEngineId } {
    const candidates = this.candidates();
    const auto = autoVoice(candidates);
    const pick = this.services.settings.get().voice.engine ?? 'auto';
    const isLive = (id: VoiceEngineId) => voiceTransports[id] === 'webrtc';
    const likely = [auto, ...candidates.flatMap(({ offer }) => (offer.off ? [] : offer.id))].find(isLive);
    const expected = pick === 'auto' ? likely : isLive(pick) ? pick : undefined;
    return { engines: candidates.map(({ offer }) => offer), auto, ...(expected && { expected }) };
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
    return (voice?.plan.candidate.offer.id ?? autoVoice(this.candidates())) === 'talker';
  }

  main(callId: string): HeldVoice | undefined {
    return this.#held.get(callId)?.get(mainVoice);
  }

  /** The leg of a device that plays the sound in its page. */
  pageLeg(callId: string, { key, name }: Pick<CallSeat, 'key' | 'name'>): VoiceLeg {
    return {
      ...{ key, name, source: 'person-mic' },
      cut: (on) => this.#tellPage(callId, { type: 'tamsel.output_cut', on }),
      renew: () => this.#tellPage(callId, { type: 'tamsel.voice_renew' }),
    };
  }

  /** A device offers a line to the provider, and gets the provider's answer for the first voice that takes it. */
  async connect(callId: string, leg: VoiceLeg, sdp: string, ownOf?: string) {
    const chatId = this.#requireHolder(callId, leg.key);
    const main = this.main(callId);
    this.#closeOwn(callId, ownOf);
    const isLine = ({ offer }: VoiceCandidate) => offer.available && voiceTransports[offer.id] === 'webrtc';
    const mayHaveOwn = main?.transport === 'webrtc' && this.#held.get(callId)?.size === 1;
    const able = this.candidates().filter(
      (one) => isLine(one) && (!ownOf || (mayHaveOwn && one.offer.paid === 'plan')),
    );
    const failed: { engine: VoiceEngineId; why?: string }[] = [];
    let last: unknown;
    for (const candidate of able) {
      const engine = candidate.offer.id;
      try {
        const answer = await this.#open(candidate, { chatId, callId, leg, ownOf }, { sdp });
        // It spoke until now, so that nobody sits in a silent call.
        if (!ownOf) main?.close(callMovedReason);
        const [first] = failed;
        if (first) this.note(chatId, otherVoiceNote(first.engine, first.why, engine));
        return { sdp: answer, engine };
      } catch (error) {
        last = error;
        const why = noteVoiceFailure(this.services, 'call voice engine failed', { chatId, callId, engine }, error);
        failed.push({ engine, why });
        if (!this.services.calls.log.holds(callId)) break;
      }
    }
    const [first] = failed;
    if (!ownOf) main?.close();
    if (!ownOf && this.services.calls.log.holds(callId)) {
      const speaks = leg.key !== audioPortKey;
      if (first) this.note(chatId, otherVoiceNote(first.engine, first.why, speaks ? 'talker' : undefined));
      if (speaks) this.services.calls.talker.started(chatId, callId);
    }
    if (last instanceof OstrelError) throw last;
    const what = ownOf ? 'this mouth' : 'this call';
    throw new OstrelError('unavailable', `No live voice engine can take ${what} now.`);
  }

  /** The voice stayed mute: the same one on a new line. */
  async renew(callId: string, leg: VoiceLeg, sdp: string): Promise<{ sdp: string; engine: VoiceEngineId }> {
    this.#requireHolder(callId, leg.key);
    const voice = this.main(callId) ?? this.#noVoice(callId);
    const { candidate, agentId, chatId } = voice.plan;
    const engine = this.#engineFor(candidate, { chatId, callId, agentId, leg });
    return { sdp: await voice.connect(engine, sdp), engine: candidate.offer.id };
  }

  /** A voice whose sound flows through this runtime. The one before it speaks until the new one is there. */
  async openSocket(candidate: VoiceCandidate, opening: Opening, listener: Partial<VoiceEvents>, signal: AbortSignal) {
    const before = this.main(opening.callId);
    await this.#open(candidate, opening, { listener, signal });
    this.#closeOwn(opening.callId);
    before?.close(callMovedReason);
    return this.main(opening.callId) ?? this.#noVoice(opening.callId);
  }

  /** The free voice speaks in a call that has no other. */
  holdTalker(chatId: string, callId: string): void {
    const { calls, log } = this.services;
    const talker = this.candidates().find(({ offer }) => offer.id === 'talker');
    if (!talker || this.main(callId) || !calls.log.holds(callId)) return;
    const leg: VoiceLeg = { key: 'device', name: 'Call', source: 'person-mic', cut() {} };
    void guardedAsync(log, 'call talker voice not attached', () => this.#open(talker, { chatId, callId, leg }), {
      callId,
    });
  }

  /** What the provider told the device that holds the line. */
  relayed(callId: string, key: string, events: readonly unknown[], ownOf = mainVoice): void {
    this.#requireHolder(callId, key);
    const voice = this.#held.get(callId)?.get(ownOf) ?? this.#noVoice(callId);
    for (const event of events.slice(0, eventsRelayed)) voice.feed(event);
  }

  /** The call has no voice any more. */
  end(callId: string, reason?: string): void {
    const voices = [...(this.#held.get(callId)?.values() ?? [])];
    for (const voice of voices.reverse()) voice.close(reason);
    if (!this.services.calls.log.holds(callId)) this.#idle.forget(callId);
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    for (const callId of [...this.#held.keys()]) this.end(callId);
  }

  note(chatId: string, text: string): void {
    const { chats, log } = this.services;
    guarded(log, 'call voice note not posted', () => chats.status(chatId, { type: 'note', text }), { chatId });
  }

  async #open(
    candidate: VoiceCandidate,
    opening: Opening,
    { sdp, listener, signal }: { sdp?: string; listener?: Partial<VoiceEvents>; signal?: AbortSignal } = {},
  ): Promise<string> {
    const { services } = this;
    const { chatId, callId, leg, ownOf = mainVoice } = opening;
    const { hub, digest } = services.calls.live;
    const call = hub.need(callId);
    const agentId = ownOf || call.speaker() || voiceAgentOf(services, chatId);
    const isTalker = candidate.offer.id === 'talker';
    const besides = ownOf ? this.main(callId)?.plan.config.voice : undefined;
    const asked = { agentId, source: leg.source, ...(ownOf && { besides: besides ?? '' }) };
    const brief = isTalker ? '' : briefText(voiceBrief(services, call, ownOf, digest));
    const config = voiceConfig(services, candidate, { ...asked, brief });
    const voice = new HeldVoice(
      { chatId, callId, key: ownOf, agentId, leg, candidate, config },
      {
        log: services.log,
        dropped: (dropped, reason) => this.#drop(dropped, reason),
        mute: (mute) => this.#watchMute(mute),
        closed: (closed) => this.#forget(closed),
      },
    );
    const answer = await voice.connect(this.#engineFor(candidate, { ...opening, agentId }), sdp, signal);
    if (!hub.has(call)) {
      voice.close();
      throw new OstrelError('conflict', 'The call ended while its voice opened.');
    }
    this.#held.set(callId, (this.#held.get(callId) ?? new Map()).set(ownOf, voice));
    if (!isTalker) voice.listeners.push(spokenLines(services, voice));
    const isPerson = isPersonSource(leg.source);
    const session = isPerson ? voice : outsideVoice(voice, config.instructions);
    const events = hub.attachVoice(call, session, shownVoice(candidate), ownOf);
    voice.listeners.push(isPerson ? events : outsideEvents(services, leg.source, events));
    if (listener) voice.listeners.push(listener);
    if (!ownOf && !isTalker) this.#guard(voice);
    const { id: engine, model } = candidate.offer;
    services.log.info('call voice opened', { callId, engine, model, leg: leg.key, chars: config.instructions.length });
    return answer;
  }

  /** Nobody may talk to an empty room at the person's cost. */
  #guard(voice: HeldVoice): void {
    const { callId, chatId, candidate } = voice.plan;
    const watch = this.#idle.watch(callId, {
      paid: candidate.offer.paid === 'api',
      say: (text) => voice.tell(text),
      end: (text) => {
        if (voice.isClosed) return;
        this.note(chatId, text);
        this.services.calls.log.end(callId);
        this.end(callId, text);
      },
    });
    voice.listeners.push({ heard: () => watch.heard(), closed: () => watch.stop() });
  }

  /** The provider ended it. The free voice speaks on. */
  #drop(voice: HeldVoice, reason?: string, isPersonsDoing = false): void {
    const { callId, chatId, key, leg, candidate } = voice.plan;
    const engine = candidate.offer.id;
    if (key !== mainVoice || engine === 'talker') {
      voice.close(reason);
      return;
    }
    const { calls } = this.services;
    if (reason) noteVoiceFailure(this.services, 'call voice ended', { chatId, callId, engine }, reason);
    const speaksOn = leg.key !== audioPortKey && calls.log.holds(callId);
    const text = otherVoiceNote(undefined, isPersonsDoing ? reason : undefined, speaksOn ? 'talker' : undefined);
    this.end(callId, text);
    if (reason || speaksOn) this.note(chatId, text);
    if (!speaksOn) return;
    calls.talker.started(chatId, callId);
    this.#tellPage(callId, { type: 'tamsel.voice_ended', reason: text });
  }

  /** A voice that never speaks may have a dead line. */
  #watchMute(voice: HeldVoice): void {
    if (this.#mutes.has(voice)) return;
    const look = () => {
      this.#mutes.delete(voice);
      const { callId, key, leg } = voice.plan;
      if (voice.isClosed || voice.hasSpoken) return;
      if (key !== mainVoice) this.#drop(voice, 'it stayed mute');
      else if (voice.connections > mostRenewals) this.services.log.warn('call voice stays mute', { callId });
      else leg.renew?.();
    };
    this.#mutes.set(voice, this.#timers.set(look, muteMs));
  }

  #forget(voice: HeldVoice): void {
    const { callId, key } = voice.plan;
    this.#timers.clear(this.#mutes.get(voice));
    this.#timers.clear(this.#moving.get(voice));
    const voices = this.#held.get(callId);
    if (voices?.get(key) !== voice) return;
    voices.delete(key);
    if (voices.size === 0) this.#held.delete(callId);
    if (key !== mainVoice) this.#tellPage(callId, { type: 'tamsel.mouth', agentId: key, open: false });
  }

  /** Agents' own voices are heard beside the main one, on the same device. `of`: only this agent's. */
  #closeOwn(callId: string, of?: string): void {
    for (const [key, voice] of [...(this.#held.get(callId) ?? [])])
      if (key !== mainVoice && (of === undefined || of === key)) voice.close();
  }

  /** The call has moved. Its new device brings up a voice of its own, or the free one speaks. */
  #followHolder(callId: string): void {
    const voice = this.main(callId);
    const { log } = this.services.calls;
    const isMoved = () => {
      const holder = log.holder(callId);
      return (
        holder !== undefined && voice?.transport !== 'device-speech' && holder !== log.who(voice?.plan.leg.key ?? '')
      );
    };
    if (!voice || this.#moving.has(voice) || !isMoved()) return;
    const look = () => {
      this.#moving.delete(voice);
      if (!voice.isClosed && isMoved()) this.#drop(voice);
    };
    this.#moving.set(voice, this.#timers.set(look, moveMs));
  }

  #endUnpaid(): void {
    const { settings, clock } = this.services;
    for (const voice of this.#all()) {
      const { account, offer } = voice.plan.candidate;
      const mustEnd = account && offer.paid === 'api' && allowedAccounts(settings, [account], clock.now()).length === 0;
      if (mustEnd) this.#drop(voice, 'Paid use was switched off', true);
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

  #noVoice(callId: string): never {
    throw new OstrelError('not_found', 'No live voice runs in this call.', { details: { callId } });
  }

  #tellPage(callId: string, event: VoiceControl): void {
    this.services.bus.emit('calls.voiceControl', { callId, event });
  }

  #all(): HeldVoice[] {
    return [...this.#held.values()].flatMap((voices) => [...voices.values()]);
  }
}

function shownVoice({ account, offer }: VoiceCandidate): CallVoice {
  const { id: engine, model, paid, unofficial } = offer;
  return {
    ...{ engine, model, transport: voiceTransports[engine], paid, mode: 'live', wordsSpoken: 0 },
    ...(account && { account: account.label }),
    ...(unofficial && { unofficial }),
  };
}
