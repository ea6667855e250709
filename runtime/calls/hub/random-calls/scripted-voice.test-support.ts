import type { VoiceTransport } from '../../../../common/records/call.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import type { VoiceEvents, VoiceSession } from '../../voices/voice-engine.ts';

const tellMs = 300;
/** Then it can't be held back any more. */
const onItsWayMs = 100;
const lineMs = 2500;

interface Answer {
  /** The lines that it was told, none in its own answer to the person. */
  lines: string[];
  by?: string;
  isReply: boolean;
  timers: unknown[];
}

interface VoiceWorld {
  timers: Timers;
  /** It is heard from now on. */
  began(voice: ScriptedVoice, answer: Answer): void;
  ended(voice: ScriptedVoice, answer: Answer, isWhole: boolean): void;
}

/** A provider's voice: it answers the person by itself, and says what it is told in one answer after the one at hand. */
export class ScriptedVoice implements VoiceSession {
  events!: VoiceEvents;
  answer?: Answer;
  isQuiet = false;
  #told: string[] = [];
  #isClosed = false;

  constructor(
    readonly key: string,
    readonly transport: VoiceTransport,
    private readonly world: VoiceWorld,
  ) {}

  tell(text: string): void {
    this.#told.push(text);
    this.#sayTold();
  }

  /** Whether it is heard. */
  reply(ms: number): boolean {
    const answer = { lines: [], isReply: true, timers: [] };
    this.#begin(answer, ms);
    return this.answer === answer;
  }

  /** The free voice reads a line of the chat, whoever wrote it. */
  read(line: string, by: string): void {
    this.#begin({ lines: [line], by, isReply: false, timers: [] }, lineMs);
  }

  /** The provider hears the person itself, and falls silent. */
  overheard(): void {
    this.#end(false);
  }

  interrupt(): void {
    this.#told = [];
    this.#end(false);
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#told = [];
    this.#end(false);
    this.events.closed();
  }

  setQuiet(quiet: boolean): void {
    this.isQuiet = quiet;
  }

  inform(): void {}
  redirect(): void {}

  #sayTold(): void {
    if (this.#told.length === 0 || this.answer) return;
    this.world.timers.set(() => {
      if (this.#told.length === 0 || this.answer) return;
      const lines = this.#told;
      this.#told = [];
      const answer = { lines, isReply: false, timers: [] };
      this.world.timers.set(() => this.#begin(answer, lineMs * lines.length), onItsWayMs);
    }, tellMs);
  }

  #begin(answer: Answer, ms: number): void {
    if (this.#isClosed || this.answer) return;
    this.answer = answer;
    this.events.answerStarted({ by: answer.by, isReply: answer.isReply });
    if (this.answer !== answer) return;
    this.world.began(this, answer);
    const { timers } = this.world;
    for (let at = 500; at < ms; at += 500) answer.timers.push(timers.set(() => this.events.answerDelta(), at));
    answer.timers.push(timers.set(() => this.#end(true), ms));
  }

  #end(isWhole: boolean): void {
    const { answer } = this;
    if (!answer) return;
    this.answer = undefined;
    for (const timer of answer.timers) this.world.timers.clear(timer);
    this.world.ended(this, answer, isWhole);
    if (this.#isClosed) return;
    this.events.said('Words of an answer.', isWhole ? {} : { heardChars: 5 });
    this.events.answerDone();
    this.#sayTold();
  }
}
