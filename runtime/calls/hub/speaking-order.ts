import type { Clock } from '../../../common/time/clock.ts';
import { type Timers, timerDelay } from '../../../common/time/timers.ts';
import type { AnswerFacts } from '../voices/voice-engine.ts';
import { type LiveCall, mainVoice } from './live-call.ts';

/** The person has heard too little of an answer by then to know what it was. */
const unheardMs = 1000;
/** A voice that was told something begins to speak within this time, or is told again. */
const beginMs = 4000;
/** The main voice answers the person within this time, or has nothing to say. */
const replyMs = 2000;
/** An answer without a sign of life holds nobody up any longer. */
const stalledMs = 2500;
const mostFailures = 3;

interface Line {
  agentId: string;
  /** Another agent that it is about. */
  about?: string;
  text: string;
  /** How often a voice was told and said nothing. */
  failures: number;
}

interface Answer {
  key: string;
  agentId: string;
  line?: Line;
  startedAt: number;
  aliveAt: number;
}

interface SpeakingOrderNeeds {
  clock: Clock;
  timers: Timers;
  /** Asks the device that holds the call for a voice of the agent's own. */
  openVoice(agentId: string): void;
  closeVoice(agentId: string): void;
  /** Somebody began to speak, or the last one is done. */
  changed(began?: string): void;
}

/**
 * Lets one voice of a call speak at a time, and none while the person does. What agents write waits here for its turn. A
 * line is told to one voice when all are silent, and goes back in front when that voice could not say it.
 */
export class SpeakingOrder {
  #waiting: Line[] = [];
  #told?: { key: string; line: Line; at: number };
  #answer?: Answer;
  /** Until then the main voice may begin to answer the person. */
  #replyBy = 0;
  #timer: unknown;

  constructor(
    private readonly call: LiveCall,
    private readonly needs: SpeakingOrderNeeds,
  ) {}

  get speaking(): string | undefined {
    return this.#isAlive() ? this.#answer?.agentId : undefined;
  }

  say(agentId: string, text: string, about?: string): void {
    this.#waiting.push({ agentId, about, text, failures: 0 });
    this.next();
  }

  /** An agent whose turn it is gets a voice of its own beside the main one, in place of one that is idle. */
  grant(agentId: string): void {
    const { voices, state } = this.call;
    const main = voices.get(mainVoice);
    if (agentId === state.lead || voices.has(agentId) || state.voice?.mode === 'quiet') return;
    if (!main || main.transport === 'device-speech') return;
    const own = [...voices.keys()].filter((key) => key !== mainVoice);
    const idle = own.find((key) => !this.#isBusy(key));
    if (own.length > 0 && idle === undefined) return;
    if (idle !== undefined) this.needs.closeVoice(idle);
    this.needs.openVoice(agentId);
  }

  personBegan(): void {
    this.#replyBy = 0;
    this.#takeBack();
    // The voice that hears the person falls silent by itself. The others don't know that somebody speaks.
    if (this.#answer && this.#answer.key !== this.call.ear) this.#cut();
  }

  /** The person's words are there, and the main voice may answer them before others speak. */
  awaitReply(): void {
    const mayReply = this.call.voices.has(mainVoice) && this.call.state.voice?.mode !== 'quiet';
    if (mayReply && !this.#answer) this.#replyBy = this.needs.clock.now() + replyMs;
  }

  /** A voice begins to speak. When it may not, it is silenced. */
  began(key: string, facts: AnswerFacts = {}): boolean {
    const { voices } = this.call;
    const told = this.#told?.key === key ? this.#told.line : undefined;
    if (!this.#mayBegin(key, facts, told)) {
      if (told) this.#takeBack();
      else voices.get(key)?.interrupt();
      return false;
    }
    const stalled = this.#answer;
    const line = facts.isReply ? undefined : told;
    if (line) this.#told = undefined;
    if (key === mainVoice) this.#replyBy = 0;
    const agentId = facts.by ?? line?.agentId ?? (key || this.call.speaker());
    const now = this.needs.clock.now();
    this.#answer = { key, agentId, line, startedAt: now, aliveAt: now };
    if (stalled && stalled.key !== key) voices.get(stalled.key)?.interrupt();
    this.needs.changed(agentId);
    return true;
  }

  alive(key: string): void {
    if (this.#answer?.key === key) this.#answer.aliveAt = this.needs.clock.now();
  }

  /** The agent whose answer is over, unless it was cut before. */
  done(key: string): string | undefined {
    const answer = this.#answer;
    if (answer?.key !== key) return undefined;
    this.#end(answer);
    if (this.#told) this.#told.at = this.needs.clock.now();
    this.next();
    return answer.agentId;
  }

  closed(key: string): void {
    if (this.#told?.key === key) this.#takeBack();
    if (this.#answer?.key === key) this.#end(this.#answer, true);
    this.next();
  }

  /** What was to be said about the agent is out of date. */
  settled(agentId: string): void {
    this.#waiting = this.#waiting.filter(({ about }) => about !== agentId);
    if (this.#told?.line.about === agentId) this.#silence(this.#told.key);
    this.next();
  }

  /** It is no longer in the call. */
  left(agentId: string): void {
    this.#waiting = this.#waiting.filter((line) => line.agentId !== agentId);
    if (this.#told?.line.agentId === agentId) this.#silence(this.#told.key);
    if (this.#answer?.agentId === agentId) this.#silence(this.#answer.key);
    if (this.call.voices.has(agentId)) this.needs.closeVoice(agentId);
    this.next();
  }

  /** Nothing that was to be said is said any more. */
  stop(): void {
    this.#waiting = [];
    this.#replyBy = 0;
    for (const key of [...this.call.voices.keys()]) {
      this.#silence(key);
      if (key !== mainVoice) this.needs.closeVoice(key);
    }
  }

  close(): void {
    this.needs.timers.clear(this.#timer);
    this.#waiting = [];
  }

  /** Tells the first line that has a voice, when nobody speaks or is about to. */
  next(): void {
    this.needs.timers.clear(this.#timer);
    const { now, waits } = this.#times();
    if (this.#told && Math.abs(now - this.#told.at) >= beginMs && !this.#isAlive()) {
      this.#told.line.failures++;
      this.#takeBack();
    }
    const isFree = this.#isHeard() && !this.call.person.hasWord && !this.#told && waits.length === 0;
    if (isFree && this.#waiting.length > 0) this.#tell(now);
    const ends = this.#times().waits;
    if (ends.length > 0) this.#timer = this.needs.timers.set(() => this.next(), timerDelay(Math.min(...ends), now));
  }

  #times(): { now: number; waits: number[] } {
    const now = this.needs.clock.now();
    const ends = [
      this.#replyBy,
      this.#told ? this.#told.at + beginMs : 0,
      this.#answer ? this.#answer.aliveAt + stalledMs : 0,
    ];
    // A clock that was set back holds nobody up.
    return { now, waits: ends.filter((end) => end > now && end <= now + beginMs) };
  }

  #tell(now: number): void {
    const keyOf = ({ agentId }: Line) => (this.call.voices.has(agentId) ? agentId : mainVoice);
    const line = this.#waiting.find((waiting) => this.call.voices.has(keyOf(waiting)));
    if (!line) return;
    if (this.#answer) this.#cut();
    this.#waiting = this.#waiting.filter((waiting) => waiting !== line);
    const key = keyOf(line);
    this.#told = { key, line, at: now };
    this.call.voices.get(key)?.tell(line.text);
  }

  /** The voice forgets what it was told, and the line waits again. */
  #takeBack(): void {
    const told = this.#told;
    if (!told) return;
    this.#told = undefined;
    this.#putBack(told.line);
    this.call.voices.get(told.key)?.interrupt();
  }

  #putBack(line: Line): void {
    if (line.failures < mostFailures) this.#waiting.unshift(line);
  }

  #cut(): void {
    const answer = this.#answer;
    if (!answer) return;
    this.#end(answer);
    this.call.voices.get(answer.key)?.interrupt();
  }

  #silence(key: string): void {
    if (this.#told?.key === key) this.#told = undefined;
    if (this.#answer?.key === key) {
      this.#answer.line = undefined;
      this.#end(this.#answer);
    }
    this.call.voices.get(key)?.interrupt();
  }

  #end({ line, startedAt }: Answer, isBroken = this.call.person.hasWord): void {
    this.#answer = undefined;
    if (line && isBroken && Math.abs(this.needs.clock.now() - startedAt) < unheardMs) this.#putBack(line);
    this.needs.changed();
  }

  #mayBegin(key: string, { by, isReply }: AnswerFacts, told?: Line): boolean {
    const { person, ear } = this.call;
    // A voice that speaks may go on with its next answer.
    if (this.#isAlive()) return this.#answer?.key === key;
    // It was told something that is not to be said any more.
    if (isReply === false && by === undefined && !told) return false;
    // The voice that hears the person may answer before their words are there.
    return key === ear ? !person.speaks : this.#isHeard() && !person.hasWord;
  }

  /** Without a voice that hears the person, nobody would know that they speak. */
  #isHeard(): boolean {
    return this.call.ear !== undefined && this.call.voices.has(this.call.ear);
  }

  #isAlive(): boolean {
    return this.#answer !== undefined && Math.abs(this.needs.clock.now() - this.#answer.aliveAt) < stalledMs;
  }

  #isBusy(agentId: string): boolean {
    const mine = (line?: Line) => line?.agentId === agentId;
    return this.speaking === agentId || mine(this.#told?.line) || this.#waiting.some(mine);
  }
}
