import { OstrelError } from '../../../common/errors.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { VoiceCandidate } from '../../../common/records/voice-offer.ts';
import { guarded, type Log } from '../../../machine/log/log.ts';
import { voiceTraits } from '../../models/voices/voice-offers.ts';
import type { SpeechSource } from '../../visibility/whose-voice.ts';
import { isPersonSource } from '../../visibility/whose-voice.ts';
import { stoppedRules } from '../work/call-stops.ts';
import type { VoiceConfig, VoiceEngine, VoiceEvents, VoiceSession } from './voice-engine.ts';

const informsKept = 20;
const untoldKept = 5;

/** What carries a voice's sound: a device, or the Audio Port. */
export interface VoiceLeg {
  /** The device's. */
  key: string;
  name: string;
  source: SpeechSource;
  /** Silences the main voice, or the agent's own one, where its sound is played, or lets it be heard again. */
  cut(on: boolean, agentId?: string): void;
  /** Asks for a new connection: the voice stays mute. */
  renew?(): void;
  onAudio?(pcm: Uint8Array): void;
}

export interface VoicePlan {
  chatId: string;
  callId: string;
  /** The agent whose own voice it is; empty for the call's main one. */
  key: string;
  /** As whom it speaks. */
  agentId: string;
  leg: VoiceLeg;
  candidate: VoiceCandidate;
  config: VoiceConfig;
}

export interface HeldVoiceNeeds {
  log: Log;
  /** The provider ended it. */
  dropped(voice: HeldVoice, reason?: string): void;
  /** It was told something and has never been heard so far. */
  mute(voice: HeldVoice): void;
  closed(voice: HeldVoice, reason?: string): void;
}

/**
 * A voice of a call for as long as the call has it. Whatever it was told is remembered here alone: its connection hears each
 * thing once, and a new one, in place of one that stays mute, all of it again. One that speaks with a caller or hears an app
 * is told nothing but what to say, and keeps its own instructions: the rest is for the owner's ears.
 */
export class HeldVoice implements VoiceSession {
  readonly transport: VoiceSession['transport'];
  /** Each hears all events. */
  readonly listeners: Partial<VoiceEvents>[] = [];
  /** Writes what it heard into the chat. Gives the line's id. */
  write?: (heard: string) => string | undefined;
  isClosed = false;
  hasSpoken = false;
  /** How often a connection was asked for. */
  connections = 0;
  #session?: VoiceSession;
  /** The one whose events count. */
  #connection = 0;
  #isClosing = false;
  #rules: string;
  #isQuiet = false;
  readonly #informs = new Map<string, string>();
  #untold: string[] = [];

  constructor(
    readonly plan: VoicePlan,
    private readonly needs: HeldVoiceNeeds,
  ) {
    this.transport = voiceTraits[plan.candidate.offer.id].transport;
    this.#rules = plan.config.instructions;
  }

  /** Opens it, or gives it a new connection. The answer is for the device that offered one. */
  async connect(open: VoiceEngine, offer?: string, signal?: AbortSignal): Promise<string> {
    const connection = ++this.connections;
    const { session, answer = '' } = await open(this.plan.config, this.#events(connection), offer, signal);
    if (this.#isClosing || connection !== this.connections) {
      session.close();
      throw new OstrelError('conflict', 'The call ended while its voice opened.');
    }
    const before = this.#session;
    this.#session = session;
    this.#connection = connection;
    before?.close();
    if (before) this.#remind(session);
    return answer;
  }

  sendAudio(pcm: Uint8Array): void {
    this.#session?.sendAudio?.(pcm);
  }

  typed(text: string): void {
    if (this.#session?.typed) this.#session.typed(text);
    else this.inform(text);
  }

  interrupt(heardMs?: number): void {
    this.#session?.interrupt(heardMs);
    if (this.transport === 'socket') this.plan.leg.cut(true);
  }

  inform(given: string, key?: string): void {
    const text = this.#isOutside ? '' : given.trim();
    if (!text || (key !== undefined && this.#informs.get(key) === text)) return;
    if (key !== undefined) {
      this.#informs.delete(key);
      this.#informs.set(key, text);
      keepNewest(this.#informs, informsKept);
    }
    this.#send(key?.replace(/:.*/, '') ?? 'note', text, (session) => session.inform(text, key));
  }

  tell(given: string): void {
    const text = given.trim();
    if (!text) return;
    this.#send('tell', text, (session) => session.tell(text));
    if (this.hasSpoken || this.transport !== 'webrtc') return;
    this.#untold = [...this.#untold, text].slice(-untoldKept);
    this.needs.mute(this);
  }

  redirect(given: string): void {
    const own = this.plan.config.instructions;
    const instructions = !this.#isOutside ? given : given === stoppedRules ? `${own}\n\n${given}` : own;
    if (instructions === this.#rules) return;
    this.#rules = instructions;
    this.#send('instructions', instructions, (session) => session.redirect(instructions));
  }

  setQuiet(quiet: boolean): void {
    if (quiet === this.#isQuiet) return;
    this.#isQuiet = quiet;
    this.#session?.setQuiet(quiet);
  }

  drain(ms: number): Promise<void> | undefined {
    return this.#session?.drain?.(ms);
  }

  reading(messageId: string, on: boolean, heardChars?: number): void {
    this.#session?.reading?.(messageId, on, heardChars);
  }

  feed(event: unknown): void {
    this.#session?.feed?.(event);
  }

  close(reason?: string): void {
    if (this.#isClosing) return;
    this.#isClosing = true;
    // What it has said of its answer, and what it cost, still belong to the call.
    this.#session?.close();
    this.#tell((to) => to.closed?.(reason));
    this.isClosed = true;
    this.needs.closed(this, reason);
  }

  get #isOutside(): boolean {
    return !isPersonSource(this.plan.leg.source);
  }

  /** A new connection knows nothing of what the last one was told. */
  #remind(session: VoiceSession): void {
    if (this.#rules !== this.plan.config.instructions) session.redirect(this.#rules);
    if (this.#isQuiet) session.setQuiet(true);
    for (const [key, text] of this.#informs) session.inform(text, key);
    for (const text of this.#untold.splice(0)) this.tell(text);
  }

  #send(what: string, text: string, send: (session: VoiceSession) => void): void {
    const { callId } = this.plan;
    if (!this.#session) return;
    try {
      send(this.#session);
      this.needs.log.info('call voice send', { callId, what, chars: text.length });
    } catch (error) {
      this.needs.log.warn('call voice send failed', { callId, what, chars: text.length, error });
      throw error;
    }
  }

  #events(connection: number): VoiceEvents {
    const isCurrent = () => !this.isClosed && connection === this.#connection;
    const tell = (hear: (listener: Partial<VoiceEvents>) => void) => {
      if (isCurrent()) this.#tell(hear);
    };
    const speaks = () => {
      if (!isCurrent()) return;
      this.hasSpoken = true;
      this.#untold = [];
    };
    return {
      heardPartial: (text) => tell((to) => to.heardPartial?.(text)),
      heard: (text, known) => {
        if (!isCurrent() || !text.trim()) return;
        const id = known ?? this.write?.(text);
        tell((to) => to.heard?.(text, id));
      },
      speechStarted: () => tell((to) => to.speechStarted?.()),
      speechStopped: () => tell((to) => to.speechStopped?.()),
      answerStarted: (facts) => {
        speaks();
        tell((to) => to.answerStarted?.(facts));
      },
      answerDelta: (saying) => tell((to) => to.answerDelta?.(saying)),
      answerDone: () => tell((to) => to.answerDone?.()),
      said: (text, facts) => {
        speaks();
        tell((to) => to.said?.(text, facts));
      },
      delegated(text, when) {
        let why: string | undefined;
        tell((to) => {
          why = to.delegated?.(text, when) ?? why;
        });
        return why;
      },
      usage: (usage) => tell((to) => to.usage?.(usage)),
      error: (message) => tell((to) => to.error?.(message)),
      closed: (reason) => {
        if (isCurrent() && !this.#isClosing) this.needs.dropped(this, reason);
      },
      toolCall: async (name, args) => {
        const listener = isCurrent() ? this.listeners.find((one) => one.toolCall) : undefined;
        return (await listener?.toolCall?.(name, args)) ?? 'The call has ended.';
      },
    };
  }

  #tell(hear: (listener: Partial<VoiceEvents>) => void): void {
    const { callId } = this.plan;
    for (const listener of [...this.listeners])
      guarded(this.needs.log, 'call voice event not taken', () => hear(listener), { callId });
  }
}
