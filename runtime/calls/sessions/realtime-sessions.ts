import { callMovedReason } from '../../../common/calls/call-constants.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { PulledVoice, RealtimeEvent } from '../../../common/methods/calls.ts';
import { deviceCutsMs } from '../../../common/sound/hush-times.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { notForThisKey } from '../../models/http/refused-model.ts';
import { type RealtimeRoute, realtimeRoute, realtimeRouteError } from '../../models/voices/realtime-route.ts';
import { socketOffer } from '../../models/voices/voice-candidates.ts';
import type { Services } from '../../services.ts';
import type { CallSeat } from '../call-seat.ts';
import { requireCallChat } from '../log/call-chat.ts';
import { voiceTexts } from '../providers/voice-socket.ts';
import { openingsOf } from '../ring/ring-reasons.ts';
import { askRingers } from '../ring/rings.ts';
import type { HeldVoice, VoiceLeg } from '../voices/held-voice.ts';
import type { VoiceEvents } from '../voices/voice-engine.ts';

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
      throw new OstrelError(
        'unavailable',
        'Realtime voice is off. Pick its account for Voice conversation in Settings › Models.',
      );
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
      const { hub } = this.services.calls.live;
      if (joined?.kind === 'answer' && ring) {
        hub.greet(hub.need(callId), openingsOf(ring));
        askRingers(this.services, callId, ring);
      }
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
    session.isLeft = true;
    const { callId } = session.place;
    const { log } = this.services.calls;
    try {
      log.end(callId, device);
    } finally {
      // A call that is over ends its voice once that has the person's last words.
      if (log.holder(callId) !== undefined || !session.isOpen) session.end('Realtime voice ended.');
    }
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
    return [...this.#sessions.values()].filter(({ place, isLeft }) => place.chatId === chatId && !isLeft);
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

const eventsKept = 1500;
/** 200 ms, so that the bound on events is one on memory too. */
const soundBytes = 9600;
const eventsPulled = 100;
const pullMs = 25 * secondMs;
const idleMs = 60 * secondMs;
/** A device that talks sends a piece every few hundredths of a second, also while it is muted. */
const silentMs = 10 * secondMs;

type Untold<Event> = Event extends unknown ? Omit<Event, 'seq'> : never;

interface SessionNeeds {
  timers: Timers;
  ended(reason: string): void;
}

/** A voice whose sound flows over this runtime, with what its device has not fetched of it yet. */
export class RealtimeSession {
  endReason?: string;
  /** Its device has hung up. The voice may still write down what was said last, and hears no more. */
  isLeft = false;
  /** Aborted once the session is over. */
  readonly over = new AbortController();
  #voice?: HeldVoice;
  #events: RealtimeEvent[] = [];
  #seq = 0;
  #speaks = false;
  /** Nobody is to hear the rest of the answer. */
  #isCut = false;
  #idle: unknown;
  #silence: unknown;
  #cough: unknown;
  readonly #waiting = new Set<() => void>();

  constructor(
    readonly id: string,
    readonly place: { chatId: string; callId: string; device: string },
    private readonly needs: SessionNeeds,
  ) {}

  readonly heard: Partial<VoiceEvents> = {
    speechStarted: () => {
      const { timers } = this.needs;
      timers.clear(this.#cough);
      if (this.#speaks) this.#cough = timers.set(() => this.interrupt(), deviceCutsMs);
    },
    speechStopped: () => this.needs.timers.clear(this.#cough),
    answerStarted: () => {
      this.#isCut = false;
    },
    answerDone: () => {
      if (this.#speaks) this.#push({ type: 'done' });
      this.#speaks = false;
    },
    error: (message) => this.#push({ type: 'error', message }),
    closed: (reason) => this.end(reason ?? 'Realtime voice ended.'),
  };

  get isOpen(): boolean {
    return this.#voice !== undefined;
  }

  opened(voice: HeldVoice): void {
    this.#voice = voice;
    this.#watchIdle();
    this.#heardFrom();
  }

  sendAudio(pcm: Uint8Array): void {
    if (this.isLeft) return;
    this.#heardFrom();
    this.#voice?.sendAudio(pcm);
  }

  sound(pcm: Uint8Array): void {
    if (this.#isCut) return;
    if (!this.#speaks) this.#push({ type: 'speaking' });
    this.#speaks = true;
    for (let at = 0; at < pcm.length; at += soundBytes) {
      const data = Buffer.from(pcm.subarray(at, at + soundBytes)).toString('base64');
      this.#push({ type: 'audio', data });
    }
  }

  /** The device falls silent, and does not get what it has not fetched. */
  cut(): void {
    if (this.#isCut) return;
    this.#isCut = true;
    this.#speaks = false;
    this.#events = this.#events.filter(({ type }) => type !== 'audio');
    this.#push({ type: 'interrupted' });
  }

  /** Somebody speaks over the answer, if there is one. A device that plays it knows how much was heard. */
  interrupt(playedMs?: number): void {
    this.needs.timers.clear(this.#cough);
    if (playedMs === undefined && !this.#speaks) return;
    this.cut();
    this.#voice?.interrupt(playedMs);
  }

  /** What came after this event. Waits for something to come. */
  async pull(after: number, signal: AbortSignal): Promise<PulledVoice> {
    this.needs.timers.clear(this.#idle);
    this.#events = this.#events.filter(({ seq }) => seq > after);
    if (this.#events.length === 0 && this.endReason === undefined && !signal.aborted) await this.#news(signal);
    if (this.#waiting.size === 0) this.#watchIdle();
    const events = this.#events.filter(({ seq }) => seq > after).slice(0, eventsPulled);
    const closed = this.endReason !== undefined && { closed: this.endReason };
    return { events, next: events.at(-1)?.seq ?? Math.max(after, this.#seq), ...closed };
  }

  end(reason: string): void {
    if (this.endReason !== undefined) return;
    this.endReason = reason;
    for (const timer of [this.#idle, this.#silence, this.#cough]) this.needs.timers.clear(timer);
    this.over.abort();
    this.#voice?.close();
    this.#wake();
    this.needs.ended(reason);
  }

  #push(event: Untold<RealtimeEvent>): void {
    this.#events.push({ ...event, seq: ++this.#seq } as RealtimeEvent);
    if (this.#events.length > eventsKept) this.#events.shift();
    this.#wake();
  }

  async #news(signal: AbortSignal): Promise<void> {
    const { timers } = this.needs;
    await new Promise<void>((resolve) => {
      const done = () => {
        timers.clear(timer);
        signal.removeEventListener('abort', done);
        this.#waiting.delete(done);
        resolve();
      };
      const timer = timers.set(done, pullMs);
      signal.addEventListener('abort', done);
      this.#waiting.add(done);
    });
  }

  #wake(): void {
    for (const done of [...this.#waiting]) done();
  }

  /** Nobody is to pay for a voice that nobody hears. */
  #watchIdle(): void {
    this.#idle = this.#endAfter(this.#idle, idleMs, 'Realtime voice ended: the device stopped listening.');
  }

  /** A device whose link is lost or whose lid is closed sends nothing more, while its connection looks alive. */
  #heardFrom(): void {
    this.#silence = this.#endAfter(this.#silence, silentMs, 'Realtime voice ended: nothing came from the microphone.');
  }

  #endAfter(before: unknown, ms: number, reason: string): unknown {
    const { timers } = this.needs;
    timers.clear(before);
    return this.endReason === undefined ? timers.set(() => this.end(reason), ms) : undefined;
  }
}
