import { callMovedReason } from '../../../common/calls/call-constants.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { PulledVoice } from '../../../common/methods/calls.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import type { CallSeat } from '../call-seat.ts';
import { requireCallAction } from '../log/call-action.ts';
import { requireCallChat } from '../log/call-chat.ts';
import type { VoiceLeg } from '../voices/held-voice.ts';
import { realtimeRoute, realtimeRouteError } from '../voices/realtime-route.ts';
import { socketOffer } from '../voices/voice-offers.ts';
import { RealtimeSession } from './realtime-session.ts';

const mostAudioChars = 32_768;
const base64 = /^[A-Za-z\d+/]*={0,2}$/;
/** A device that talks sends a piece every few hundredths of a second, also while it is muted. */
const silentMs = 10 * secondMs;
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
  readonly #silence = new WeakMap<RealtimeSession, unknown>();

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {}

  async open(
    chatId: string,
    seat: CallSeat,
    signal: AbortSignal,
    { callId: given, move = false, source = 'person-mic' }: OpenOptions = {},
  ): Promise<{ sessionId: string; callId: string; model: string; agentId: string }> {
    const { calls } = this.services;
    requireCallChat(this.services, chatId);
    const route = realtimeRoute(this.services);
    if (!route) throw realtimeRouteError(this.services);
    if (signal.aborted) throw new OstrelError('unavailable', 'The device left.');
    const before = given === undefined ? undefined : calls.log.row(chatId, given);
    const action = before && requireCallAction(before.record, before.state, seat, move);
    const others = [...this.#sessions.values()].filter(({ place }) => place.chatId === chatId);
    const isHolder = given !== undefined && calls.log.holder(given) === calls.log.who(seat.key);
    const mayReplace = given !== undefined && (isHolder || action === 'answer' || action === 'move');
    if (others.length > 0 && !mayReplace)
      throw new OstrelError('conflict', 'Realtime voice already runs in this chat.');

    let isNew = false;
    const callId = given ?? calls.log.start(chatId, seat, signal, undefined, { opened: () => (isNew = true) });
    const taken = given === undefined ? undefined : calls.log.attach(chatId, given, seat, { move, signal });
    const session = new RealtimeSession(
      newId('rts', this.services.clock.now()),
      { chatId, device: seat.key },
      { timers: this.timers, ended: (reason) => this.#ended(session, reason) },
    );
    this.#sessions.set(session.id, session);
    signal.addEventListener('abort', () => session.end('The device left.'), { signal: session.over.signal });
    const leg: VoiceLeg = {
      ...{ key: seat.key, name: seat.name, source },
      onAudio: (pcm) => session.push({ type: 'audio', data: Buffer.from(pcm).toString('base64') }),
      cut: (on) => on && session.push({ type: 'interrupted' }),
    };
    try {
      const { voices } = calls;
      const opening = { chatId, callId, leg };
      session.voice = await voices.openSocket(socketOffer(route), opening, session.heard, session.over.signal);
    } catch (error) {
      const reason = session.endReason;
      session.end('Realtime voice could not start.');
      // What this alone has begun must not run on without a voice.
      if (isNew) calls.log.end(callId, seat.key);
      if (reason !== undefined) throw new OstrelError('unavailable', reason);
      throw error instanceof OstrelError ? error : new OstrelError('unavailable', errorText(error));
    }
    for (const other of others) other.end(callMovedReason);
    const { ring } = taken?.taken?.record ?? {};
    if (action === 'answer' && ring) session.voice.tell(ring.say ?? ring.why);
    this.#heardFrom(session);
    const { model, agentId } = { model: route.model, agentId: session.voice.plan.agentId };
    return { sessionId: session.id, callId, model, agentId };
  }

  send(id: string, device: string, audio: string): void {
    const session = this.#need(id, device);
    if (audio.length > mostAudioChars || !base64.test(audio))
      throwBadRequest('Invalid parameter audio: expected base64 PCM16 of at most 0.5 s.', { param: 'audio' });
    const pcm = Buffer.from(audio, 'base64');
    if (pcm.length % 2 !== 0)
      throwBadRequest('Invalid parameter audio: expected whole PCM16 samples.', { param: 'audio' });
    this.#heardFrom(session);
    session.voice?.sendAudio(pcm);
  }

  async pull(id: string, device: string, after: number, signal: AbortSignal): Promise<PulledVoice> {
    if (!this.#sessions.has(id)) {
      const closed = this.#ends.get(id) ?? 'The realtime session ended.';
      return { events: [], next: after, closed };
    }
    return this.#need(id, device).pull(after, signal);
  }

  /** The person spoke over the answer, of which so much was played. */
  interrupt(id: string, device: string, playedMs?: number): void {
    this.#need(id, device).voice?.interrupt(playedMs);
  }

  /** The device leaves the call. */
  close(id: string, device: string): void {
    const session = this.#sessions.get(id);
    if (!session) return;
    const callId = this.#need(id, device).voice?.plan.callId;
    session.end('Realtime voice ended.');
    if (callId) this.services.calls.log.end(callId, device);
  }

  stop(): void {
    for (const session of [...this.#sessions.values()]) session.end('The app is closing.');
  }

  #need(id: string, device: string): RealtimeSession {
    const session = this.#sessions.get(id);
    if (!session) throw new OstrelError('not_found', 'The realtime session ended.', { details: { sessionId: id } });
    if (session.place.device === device) return session;
    throw new OstrelError('forbidden', 'This realtime session belongs to another device.');
  }

  /** A device whose link is lost or whose lid is closed sends nothing more, while its connection looks alive. */
  #heardFrom(session: RealtimeSession): void {
    this.timers.clear(this.#silence.get(session));
    if (session.endReason !== undefined) return;
    const end = () => session.end('Realtime voice ended: nothing came from the microphone.');
    this.#silence.set(session, this.timers.set(end, silentMs));
  }

  #ended(session: RealtimeSession, reason: string): void {
    this.timers.clear(this.#silence.get(session));
    this.#sessions.delete(session.id);
    this.#ends.set(session.id, reason);
    keepNewest(this.#ends, endsKept);
  }
}
