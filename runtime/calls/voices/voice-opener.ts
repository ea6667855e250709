import { callMovedReason } from '../../../common/calls/call-constants.ts';
import { isPersonTextLine } from '../../../common/chats/line-rules.ts';
import { OstrelError } from '../../../common/errors.ts';
import { heldStatus } from '../../../common/org/line-waits.ts';
import { textPortion } from '../../../common/portion.ts';
import type { Message } from '../../../common/records/message.ts';
import type { VoiceCandidate } from '../../../common/records/voice-offer.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { isPersonSource } from '../../visibility/whose-voice.ts';
import type { AttachedVoice } from '../hub/attached-voice.ts';
import { type LiveCall, mainVoice } from '../hub/live-call.ts';
import { callNow } from '../words/call-facts.ts';
import { isForNearby } from '../words/nearby-words.ts';
import { HeldVoice, type HeldVoiceNeeds } from './held-voice.ts';
import type { HeldVoices } from './held-voices.ts';
import { spokenLines } from './spoken-lines.ts';
import type { VoiceEvents } from './voice-engine.ts';
import { voiceEngineFor } from './voice-engine-for.ts';
import { type MissedVoice, noteVoiceFailure } from './voice-failures.ts';
import { type Opening, shownVoice, voicePlan } from './voice-plan.ts';

/** The key of the free voice's leg: it is heard on whichever device holds the call. */
export const anyDevice = 'device';

interface Means {
  /** The device's own offer of a line. */
  sdp?: string;
  listener?: Partial<VoiceEvents>;
  signal?: AbortSignal;
}

interface OpenedVoice {
  voice: HeldVoice;
  /** The provider's, for the device that offered a line. */
  answer: string;
}

/** What came of trying several voices in turn. */
interface Tried {
  opened?: OpenedVoice;
  /** The first that did not open. */
  missed?: MissedVoice;
  error?: unknown;
}

/** Opens the voices of calls. Of several that are asked for at once, a call gets the newest. */
export class VoiceOpener {
  readonly #newest = new Map<string, object>();

  constructor(
    private readonly services: Services,
    private readonly voices: HeldVoices,
    private readonly needs: Omit<HeldVoiceNeeds, 'log'>,
    private readonly timers: Timers,
  ) {}

  /** A main voice for the call is on its way. */
  isBusy(callId: string): boolean {
    return this.#newest.has(voiceKey({ callId }));
  }

  /** Whatever is on its way comes too late. */
  giveUp(callId: string): void {
    this.#newest.delete(voiceKey({ callId }));
  }

  open(candidate: VoiceCandidate, opening: Opening, means: Means = {}): Promise<OpenedVoice> {
    return this.#asNewest(opening, (isWanted) => this.#open(candidate, opening, means, isWanted));
  }

  openFirst(candidates: readonly VoiceCandidate[], opening: Opening, sdp: string): Promise<Tried> {
    return this.#asNewest(opening, async (isWanted) => {
      const tried: Tried = {};
      const { chatId, callId } = opening;
      for (const candidate of candidates) {
        try {
          return { ...tried, opened: await this.#open(candidate, opening, { sdp }, isWanted) };
        } catch (error) {
          if (!isWanted()) throw error;
          const engine = candidate.offer.id;
          const why = noteVoiceFailure(this.services, 'call voice engine failed', { chatId, callId, engine }, error);
          tried.missed ??= { engine, why };
          tried.error = error;
        }
      }
      return tried;
    });
  }

  /** The voice before it speaks until the new one is there. */
  async #open(
    candidate: VoiceCandidate,
    opening: Opening,
    { sdp, listener, signal }: Means,
    isWanted: () => boolean,
  ): Promise<OpenedVoice> {
    const { services, voices } = this;
    const { callId, ownOf = mainVoice, leg } = opening;
    const { hub } = services.calls.live;
    const call = hub.need(callId);
    const plan = voicePlan(services, call, candidate, opening, voices.get(callId)?.plan.config.voice);
    const voice = new HeldVoice(plan, { ...this.needs, log: services.log });
    const answer = await voice.connect(voiceEngineFor(services, plan), sdp, signal);
    if (!hub.has(call) || !isWanted()) {
      voice.close();
      throw new OstrelError('conflict', 'The call ended while its voice opened.');
    }
    const before = voices.get(callId, ownOf);
    if (ownOf === mainVoice) {
      // Agents' own voices are heard beside the main one, on the same device.
      for (const own of voices.own(callId)) own.close();
      if (before?.transport === 'webrtc')
        services.bus.emit('calls.voiceControl', { callId, event: { type: 'tamsel.voice_taken' } });
    }
    before?.close(callMovedReason);
    voices.add(voice);
    joinCall(services, this.timers, call, voice, listener);
    const { id: engine, model } = candidate.offer;
    const chars = plan.config.instructions.length;
    const { key, source } = leg;
    services.log.info('call voice engine opened', { callId, engine, model, leg: key, source, chars });
    return { voice, answer };
  }

  async #asNewest<Result>(opening: Opening, open: (isWanted: () => boolean) => Promise<Result>): Promise<Result> {
    const place = voiceKey(opening);
    const mine = {};
    this.#newest.set(place, mine);
    const isNewest = () => this.#newest.get(place) === mine;
    try {
      return await open(() => isNewest() && this.#hasPlace(opening));
    } finally {
      if (isNewest()) this.#newest.delete(place);
    }
  }

  /** The call is still on that device. An agent's own voice speaks beside a main one, while the agent takes part. */
  #hasPlace({ callId, leg, ownOf }: Opening): boolean {
    const { log, live } = this.services.calls;
    const isHere = leg.key === anyDevice || log.holder(callId) === log.who(leg.key);
    if (!log.holds(callId) || !isHere || !ownOf) return log.holds(callId) && isHere;
    const call = live.hub.get(callId);
    const maySpeak = call?.agent(ownOf)?.role === 'in' && !call.isSilenced;
    return maySpeak && this.voices.get(callId)?.transport === 'webrtc';
  }
}

function voiceKey({ callId, ownOf = mainVoice }: Pick<Opening, 'callId' | 'ownOf'>): string {
  return `${callId} ${ownOf}`;
}

const typedChars = 2000;

/** From now on an open voice belongs to its call: what it hears and says goes there, into the chat and to `listener`. */
function joinCall(
  services: Services,
  timers: Timers,
  call: LiveCall,
  voice: HeldVoice,
  listener?: Partial<VoiceEvents>,
): void {
  const { key, leg, candidate } = voice.plan;
  const { live } = services.calls;
  // The free voice writes its own lines, and reads the chat.
  const isLive = voice.transport !== 'device-speech';
  if (isLive) {
    const { write, said } = spokenLines(services, voice, () => events.answering);
    voice.write = write;
    voice.listeners.push({ said });
  }
  if (isLive && isPersonSource(leg.source))
    voice.listeners.push({ closed: tellNow(services, timers, voice) }, { closed: tellTyped(services, voice) });
  if (listener) voice.listeners.push(listener);
  const events: AttachedVoice = live.hub.attachVoice(call, voice, shownVoice(candidate), leg.source, key);
  voice.listeners.push(events);
  // Somebody came in, or the work was stopped, while it opened.
  if (isLive) voice.redirect(live.rules(call, key));
}

/** The voice knows how things stand, though nobody speaks with it for a while. */
function tellNow(services: Services, timers: Timers, voice: HeldVoice): () => void {
  const { chatId, agentId } = voice.plan;
  let timer: unknown;
  const tell = () => {
    timer = timers.set(tell, minuteMs - (services.clock.now() % minuteMs));
    const inform = () => voice.inform(callNow('liveVoice', { services, chatId, agentId }), 'now');
    guarded(services.log, 'call voice not told how things stand', inform, { callId: voice.plan.callId });
  };
  tell();
  return () => timers.clear(timer);
}

/** The voice reads what people type meanwhile, what they say to other devices, and why an agent cannot answer. */
function tellTyped(services: Services, voice: HeldVoice): () => void {
  const { bus, secrets, people, pcs } = services;
  const told = new Set<string>();
  const take = (line: Message) => {
    const { id, conversationId, authorId, state, silent, body, meta } = line;
    // The voice may have promised what no model can do now.
    if (conversationId === voice.plan.chatId && meta.status?.type === heldStatus && !told.has(id)) {
      told.add(id);
      voice.tell(body);
    }
    const isWhole = isPersonTextLine(line) && state === 'final' && body.trim() !== '';
    const isSaid = meta.call?.id === voice.plan.callId && meta.call.voice === undefined;
    const isTyped = !silent && !meta.call;
    if (!isWhole || !(isTyped || isSaid) || conversationId !== voice.plan.chatId || told.has(id)) return;
    told.add(id);
    if (isForNearby(services, line)) return;
    const text = textPortion(secrets.redact(body), typedChars, (left) => `${left} more characters – in the chat`);
    const isOwners = authorId === pcs.person();
    const by = isOwners ? '' : ` by ${people.nameOf(authorId) ?? 'somebody else'}`;
    // The agents answer it by their own work, which the voice then tells.
    if (isSaid) voice.inform(`(said in the call${by}, where I do not hear it) ${text}`);
    else if (isOwners) voice.typed(`(typed in the chat) ${text}`);
    else voice.inform(`(typed in the chat${by}) ${text}`);
  };
  const stops = [bus.on('message.created', take), bus.on('message.updated', take)];
  return () => {
    for (const stop of stops) stop();
  };
}
