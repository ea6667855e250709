import { firstChars } from '../../../common/text/cut-text.ts';
import type { SpeechSource } from '../../visibility/whose-voice.ts';
import { isPersonSource, wordsOfSource } from '../../visibility/whose-voice.ts';
import { joinedWords } from '../../visibility/whose-words.ts';
import { heardText } from '../voices/spoken-lines.ts';
import type { AnswerFacts, SaidFacts, Saying, VoiceEvents, VoiceSession } from '../voices/voice-engine.ts';
import { wordCount } from '../words/call-line-text.ts';
import { isSaidToAgents } from '../work/call-speakers.ts';
import type { CallHub } from './call-hub.ts';
import type { Askers } from './hub-needs.ts';
import { type LiveCall, mainVoice } from './live-call.ts';

const endChars = 60;

/** Takes a voice's events into its call. Once the voice was replaced or closed, it has no say any more. */
export class AttachedVoice implements VoiceEvents {
  /** Whose answer it gives now, or gave last. */
  answering?: string;

  constructor(
    private readonly hub: CallHub,
    private readonly call: LiveCall,
    private readonly key: string,
    private readonly session: VoiceSession,
    /** Who speaks into it. */
    private readonly source: SpeechSource,
  ) {}

  heardPartial(text: string): void {
    if (this.#isEar() && text.trim()) this.hub.heardPartial(this.call, text.trim(), this.source);
  }

  heard(text: string, messageId?: string): void {
    if (this.#isEar() && text.trim()) this.hub.heard(this.call, text.trim(), this.source, { messageId });
  }

  speechStarted(): void {
    if (this.#isEar()) this.call.person.started();
  }

  speechStopped(): void {
    if (this.#isEar()) this.call.person.stopped();
  }

  answerStarted(facts?: AnswerFacts): void {
    if (!this.#isLive()) return;
    this.answering = this.call.speakingOrder.began(this.key, facts) ? this.call.speakingOrder.speaking : undefined;
  }

  answerDelta(saying?: Saying): void {
    if (!this.#isLive()) return;
    this.call.speakingOrder.alive(this.key);
    if (saying && this.answering) this.hub.saying(this.call, this.answering, saying);
  }

  answerDone(): void {
    // Of what nobody heard, no words follow.
    if (this.answering) this.hub.saying(this.call, this.answering);
    const agentId = this.#isLive() ? this.call.speakingOrder.done(this.key) : undefined;
    if (agentId !== undefined) this.hub.answerDone(this.call, agentId);
  }

  said(text: string, { by, heardChars, unheard, unasked }: SaidFacts): void {
    const said = text.trim();
    const agentId = by ?? this.answering;
    const heard = heardText(said, heardChars);
    if (!this.#isLive() || !heard || unasked || agentId === undefined) return;
    const words = unheard ? 0 : wordCount(said);
    this.hub.addVoiceLine(this.call, agentId, heard, words, unheard ? '' : heardPart(said, heardChars));
  }

  delegated(text: string, when: 'now' | 'next'): string | undefined {
    if (!this.#isLive() || !text.trim()) return undefined;
    return this.hub.parts.delegated?.(this.call, this.key || this.call.speaker(), {
      text: text.trim(),
      mode: when,
      whose: this.#askers().whose,
      source: this.source,
    });
  }

  async toolCall(name: string, args: unknown): Promise<string> {
    if (!isPersonSource(this.source)) return 'Not available in this call.';
    const answer = this.#isLive() ? this.hub.parts.toolCall?.(this.call, name, args, this.#askers()) : undefined;
    return answer ?? 'The call has ended.';
  }

  usage({ planStatus }: { planStatus: string }): void {
    const { voice } = this.call.state;
    if (this.#isLive() && voice) this.call.change({ voice: { ...voice, planStatus } });
  }

  error(message: string): void {
    this.hub.needs.warn('call voice error', this.call.id, firstChars(message, 300));
  }

  closed(): void {
    if (this.#isLive()) this.hub.voiceClosed(this.call, this.key);
  }

  /** It is told what colleagues say elsewhere, and may take that up. */
  #askers(): Askers {
    const { call, source } = this;
    const own = wordsOfSource(source, call);
    const talk = call.lines.filter((line) => line.who === 'voice' || isSaidToAgents(line));
    // When nobody has spoken since its last answer, it still sees to what it answered then.
    const end = call.person.hasWord ? talk.length : talk.findLastIndex(isSaidToAgents) + 1;
    const from = talk.slice(0, end).findLastIndex(({ who }) => who === 'voice') + 1;
    const said = talk.slice(from, end).map(({ whose }) => whose);
    // What a caller's voice hands over is theirs, whoever else speaks.
    const all = call.person.hasWord || !isPersonSource(source) ? [...said, own] : said;
    const [first = own, ...more] = all;
    return { whose: joinedWords(first, ...more), speaker: all.at(-1) ?? own };
  }

  #isLive(): boolean {
    return this.hub.has(this.call) && this.call.voices.get(this.key) === this.session;
  }

  #isEar(): boolean {
    return this.#isLive() && this.key === (this.call.ear ?? mainVoice);
  }
}

/** What a voice line's `heard` says after somebody spoke over it. */
function heardPart(text: string, heardChars = text.length): string {
  if (heardChars >= text.length) return 'all';
  const part = text.slice(0, heardChars).trim();
  return part.length > endChars ? part.slice(-endChars).replace(/^\S*\s+/, '') : part;
}
