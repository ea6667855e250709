import { parseVoiceAnswer, speakablePrefix, speakerParts, type VoiceAnswer } from '../words/talker/voice-answer.ts';
import { sayablePrefix } from './sayable-prefix.ts';
import type { TalkerLine } from './talker-line.ts';
import { answerSpeaker, type TalkerSpeaker } from './talker-team.ts';

/** What one agent says in an answer, and passes on. */
export interface AnswerPart extends VoiceAnswer {
  /** Empty when nobody speaks. */
  agentId: string;
}

interface AnswerNeeds {
  newLine(agentId: string): TalkerLine;
  /** The agent speaks, and so takes part. */
  speaks(agentId: string): void;
}

/** One answer of the free voice's model, with a line in the chat for each agent that speaks in it. */
export class TalkerAnswer {
  readonly #abort = new AbortController();
  readonly signal = this.#abort.signal;
  #text = '';
  /** By the number of the answer's part. */
  readonly #lines = new Map<number, TalkerLine>();

  constructor(
    private readonly speaker: TalkerSpeaker,
    private readonly needs: AnswerNeeds,
  ) {}

  /** Something of it stands in the chat. */
  get isShown(): boolean {
    return this.#all().some(({ shown }) => shown);
  }

  has(messageId: string): boolean {
    return this.#all().some(({ id }) => id === messageId);
  }

  /** The model begins anew. */
  restart(): void {
    this.#text = '';
  }

  /** Shows what can be read aloud by now. Says whether anybody has begun to speak. */
  add(delta: string): boolean {
    this.#text += delta;
    const parts = this.#partsOf(this.#text);
    let hasBegun = false;
    for (const [index, part] of parts.entries()) {
      const agentId = answerSpeaker(this.speaker, part);
      const line = agentId ? this.#lineOf(index, agentId) : undefined;
      if (!agentId || !line || line.isClosed) continue;
      hasBegun ||= speakablePrefix(part).trim() !== '';
      const isWhole = index < parts.length - 1;
      const text = isWhole ? (parseVoiceAnswer(part).say ?? '') : sayablePrefix(part);
      if (text.length > line.shown.length) {
        if (!line.id) this.needs.speaks(agentId);
        line.write(text);
      }
      // The next one has begun, and devices read in order.
      if (isWhole && line.id) line.close();
    }
    return hasBegun;
  }

  /** Nothing when the model keeps silent. */
  read(answer: string): AnswerPart[] {
    if (parseVoiceAnswer(answer).silent) return [];
    return this.#partsOf(answer).map((part) => ({
      ...parseVoiceAnswer(part),
      agentId: answerSpeaker(this.speaker, part) ?? '',
    }));
  }

  /** Gives what was said, and nothing when that could not be stored. */
  finish(index: number, { agentId, say }: AnswerPart, model: string | undefined): string | undefined {
    const text = (agentId && say) || this.#lines.get(index)?.shown || '';
    if (!agentId || !text) return text;
    const line = this.#lineOf(index, agentId);
    if (!line.id) this.needs.speaks(agentId);
    return line.isClosed || line.close(text, model) ? text : undefined;
  }

  /** Nobody waits for the rest. */
  cut(): void {
    this.#abort.abort();
    this.close();
  }

  /** What was shown stays. */
  close(): void {
    for (const line of this.#all()) if (!line.isClosed) line.close();
  }

  #partsOf(answer: string): string[] {
    return this.speaker.team ? speakerParts(answer) : [answer];
  }

  #lineOf(index: number, agentId: string): TalkerLine {
    const line = this.#lines.get(index) ?? this.needs.newLine(agentId);
    this.#lines.set(index, line);
    return line;
  }

  #all(): TalkerLine[] {
    return [...this.#lines.values()];
  }
}
