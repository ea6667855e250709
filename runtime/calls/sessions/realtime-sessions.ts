import { callMovedReason } from '../../../common/calls/call-constants.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { PulledVoice } from '../../../common/methods/calls.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { notForThisKey } from '../../models/http/refused-model.ts';
import { type RealtimeRoute, realtimeRoute, realtimeRouteError } from '../../models/voices/realtime-route.ts';
import { socketOffer } from '../../models/voices/voice-candidates.ts';
import type { Services } from '../../services.ts';
import type { CallSeat } from '../call-seat.ts';
import { requireCallChat } from '../log/call-chat.ts';
import { voiceTexts } from '../providers/voice-socket.ts';
import type { HeldVoice, VoiceLeg } from '../voices/held-voice.ts';
import { RealtimeSession } from './realtime-session.ts';

const mostAudioChars = 32_768;
const base64 = /^[A-Za-z\d+/]*={0,2}$/;
const endsKept = 20;

interface OpenOptions {
  callId?: string;
  /** Takes the call over from another device of the person. */
  move?: boolean;
  source?: VoiceLeg['source'];
}

/** Devices speak through these with a voice whose sound flows over this runtime. */
export class RealtimeSessions {
  readonly #sessions = new Map<string, RealtimeSession>();
  readonly #ends = new Map<string, string>();

  constructor(
    private readonly services: Services,
    private readonly timers: Timers,
  ) {}

  async open(
    chatId: string,
    seat: CallSeat,
    signal: AbortSignal,
    { callId: given, move = false, source = 'person-mic' }: OpenOptions = {},
  ): Promise<{ sessionId: string; callId: string; model: string; agentId: string }> {
    const { log } = this.services.calls;
    requireCallChat(this.services, chatId);
    if (this.services.settings.get().voice.realtime !== 'auto')
      throw new OstrelError('unavailable', 'Realtime voice is off in Settings › Models.');
    const route = realtimeRoute(this.services);
    if (!route) throw realtimeRouteError(this.services);
    if (signal.aborted) throw new OstrelError('unavailable', 'The device left.');
    if (given === undefined && this.#inChat(chatId).length > 0)
      throw new OstrelError('conflict', 'Realtime voice already runs in this chat.');

    let isNew = false;
    const joined = given === undefined ? undefined : log.attach(chatId, given, seat, { move, signal });
    const callId = given ?? log.start(chatId, seat, signal, undefined, { opened: () => (isNew = true) });
    if (log.holder(callId) !== log.who(seat.key))
      throw new OstrelError(
        'conflict',
        'This call\'s voice is on another device: you are in the call, and "Move call here" brings the voice to this one.',
      );
    // Of two that open at the same time, the later one is meant.
    for (const other of this.#inChat(chatId)) if (!other.isOpen) other.end(callMovedReason);
    const session = new RealtimeSession(
      newId('rts', this.services.clock.now()),
      { chatId, callId, device: seat.key },
      { timers: this.timers, ended: (reason) => this.#ended(session, reason) },
    );
    this.#sessions.set(session.id, session);
    try {
      const voice = await this.#openVoice(session, route, { seat, source, signal });
      const { ring } = joined?.taken?.record ?? {};
      if (joined?.kind === 'answer' && ring) voice.tell(ring.say ?? ring.why);
      return { sessionId: session.id, callId, model: route.model, agentId: voice.plan.agentId };
    } catch (error) {
      const reason = session.endReason;
      if (errorText(error) === voiceTexts.noModel)
        this.services.catalog.hearRefusal(route.account, route.model, notForThisKey());
      session.end('Realtime voice could not start.');
      // What this alone has begun must not run on without a voice.
      if (isNew) log.end(callId, seat.key);
      // Nobody else tells the person why an agent rang them.
      if (joined?.kind === 'answer') this.services.calls.rings.answered(chatId, callId);
      if (reason !== undefined) throw new OstrelError('unavailable', reason);
      throw error instanceof OstrelError ? error : new OstrelError('unavailable', errorText(error));
    }
  }

  send(id: string, device: string, audio: string): void {
    const session = this.#need(id, device);
    if (audio.length > mostAudioChars || !base64.test(audio))
      throwBadRequest('Invalid parameter audio: expected base64 PCM16 of at most 0.5 s.', { param: 'audio' });
    const pcm = Buffer.from(audio, 'base64');
    if (pcm.length % 2 !== 0)
      throwBadRequest('Invalid parameter audio: expected whole PCM16 samples.', { param: 'audio' });
    session.sendAudio(pcm);
  }

  async pull(id: string, device: string, after: number, signal: AbortSignal): Promise<PulledVoice> {
    if (!this.#sessions.has(id)) {
      const closed = this.#ends.get(id) ?? 'The realtime session ended.';
      return { events: [], next: after, closed };
    }
    const session = this.#need(id, device);
    // Over a new connection, once the device's link was gone for a moment.
    this.services.calls.log.attend(session.place.callId, device, signal);
    return session.pull(after, signal);
  }

  /** The person spoke over the answer, of which so much was played. */
  interrupt(id: string, device: string, playedMs?: number): void {
    this.#need(id, device).interrupt(playedMs);
  }

  /** The device leaves the call. */
  close(id: string, device: string): void {
    if (!this.#sessions.has(id)) return;
    const session = this.#need(id, device);
    session.end('Realtime voice ended.');
    this.services.calls.log.end(session.place.callId, device);
  }

  stop(): void {
    for (const session of [...this.#sessions.values()]) session.end('The app is closing.');
  }

  async #openVoice(
    session: RealtimeSession,
    route: RealtimeRoute,
    { seat, source, signal }: { seat: CallSeat; source: VoiceLeg['source']; signal: AbortSignal },
  ): Promise<HeldVoice> {
    const { chatId, callId } = session.place;
    const leg: VoiceLeg = {
      key: seat.key,
      name: seat.name,
      source,
      onAudio: (pcm) => session.sound(pcm),
      cut: (on) => on && session.cut(),
    };
    // Once it is open, a link that drops may return: a microphone that stays silent ends it.
    const left = () => session.end('The device left.');
    signal.addEventListener('abort', left);
    try {
      const opening = { chatId, callId, leg };
      const { voices } = this.services.calls;
      const voice = await voices.openSocket(socketOffer(route), opening, session.heard, session.over.signal);
      if (session.endReason !== undefined) {
        voice.close();
        throw new OstrelError('unavailable', session.endReason);
      }
      session.opened(voice);
      for (const other of this.#inChat(chatId)) if (other !== session) other.end(callMovedReason);
      return voice;
    } finally {
      signal.removeEventListener('abort', left);
    }
  }

  #inChat(chatId: string): RealtimeSession[] {
    return [...this.#sessions.values()].filter(({ place }) => place.chatId === chatId);
  }

  #need(id: string, device: string): RealtimeSession {
    const session = this.#sessions.get(id);
    if (!session) throw new OstrelError('not_found', 'The realtime session ended.', { details: { sessionId: id } });
    if (session.place.device === device) return session;
    throw new OstrelError('forbidden', 'This realtime session belongs to another device.');
  }

  #ended(session: RealtimeSession, reason: string): void {
    this.#sessions.delete(session.id);
    this.#ends.set(session.id, reason);
    keepNewest(this.#ends, endsKept);
  }
}
