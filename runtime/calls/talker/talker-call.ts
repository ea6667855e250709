import type { Message } from '../../../common/records/message.ts';
import { joined } from '../../../common/text/wording.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { LineAnswer, TextConversation } from '../../models/helper-calls/text-conversation.ts';
import type { Services } from '../../services.ts';
import { answerNowNote, personSaidText, spokeOverNote } from '../words/talker/talker-notes.ts';
import { parseVoiceAnswer, type VoiceAnswer } from '../words/talker/voice-answer.ts';
import { TalkerAnswer } from './talker-answer.ts';
import { TalkerLine } from './talker-line.ts';
import type { TalkerSpeaker } from './talker-team.ts';

const answerMs = 12 * secondMs;
const questionMark = /[?？؟]/;

export interface TalkerCallNeeds {
  chatId: string;
  callId: string;
  /** What the model cannot know: the time, and who is at work. */
  moment(): string;
  /** The agent's own work answers the line. */
  deliver(line: Message, agentId: string): void;
  /** The agent speaks, and so takes part. */
  speaks(agentId: string): void;
  passOn(agentId: string, answer: VoiceAnswer, lines: readonly Message[], told: string): void;
  /** The model gave no answer. */
  failed(): void;
}

/** What a question to the model holds, and its answer. */
interface Attempt {
  answer: TalkerAnswer;
  lines: Message[];
  notes: string[];
  aloud: string[];
}

/** The free voice in one call: what was heard and not yet answered, and the answer that a model gives now. */
export class TalkerCall {
  /** Ids of lines and runs that it knows of. */
  readonly told = new Set<string>();
  /** The agents' runs that spoke to the person themselves. */
  readonly loudRuns = new Set<string>();
  #lines: Message[] = [];
  /** To say now. */
  #notes: string[] = [];
  /** To know. */
  #aloud: string[] = [];
  readonly #keys = new Map<string, string>();
  #attempt?: Attempt;
  /** The person spoke over the last answer, after this much of it. */
  #heardOfLast?: string;
  #isRetry = false;
  #hasBegun = false;
  #isClosed = false;

  constructor(
    private readonly services: Services,
    readonly needs: TalkerCallNeeds,
    public speaker: TalkerSpeaker,
    public model: TextConversation,
  ) {}

  /** Ids of lines that nobody has answered. */
  get unanswered(): string[] {
    return this.#lines.map(({ id }) => id);
  }

  heard(line: Message): void {
    this.#lines.push(line);
    this.#isRetry = false;
    const running = this.#attempt;
    const isShown = running?.answer.isShown;
    if (isShown && !line.meta.speech?.cut) return;
    if (running && !isShown && running.lines.length > 0) this.#heardOfLast ??= '';
    this.cut();
    this.#answer();
  }

  /** Something to know or, with `say`, to say now. Under the same key it takes the place of what was told before. */
  note(text: string, { key, say }: { key?: string; say?: boolean } = {}): void {
    const before = key === undefined ? undefined : this.#keys.get(key);
    if (before === text) return;
    if (before !== undefined) {
      this.#notes = this.#notes.filter((note) => note !== before);
      this.#aloud = this.#aloud.filter((note) => note !== before);
    }
    if (key !== undefined) this.#keys.set(key, text);
    if (!say) this.#aloud.push(text);
    else {
      this.#notes.push(text);
      if (!this.#attempt) this.#answer();
    }
  }

  /** The person has heard only so much of a line, and speaks now. */
  spokenOver(messageId: string, heard: string): void {
    if (this.#attempt?.answer.has(messageId)) this.cut();
    this.#heardOfLast = heard;
  }

  /** Ends the answer of now; what was shown of it stays. */
  cut(): void {
    const running = this.#attempt;
    this.#attempt = undefined;
    running?.answer.cut();
  }

  /** Gives the last line that nobody has answered. */
  close(): Message | undefined {
    this.#isClosed = true;
    this.cut();
    return this.#lines.at(-1);
  }

  #answer(): void {
    if (this.#isClosed) return;
    const answer = new TalkerAnswer(this.speaker, {
      newLine: (agentId) => this.#newLine(agentId),
      speaks: this.needs.speaks,
    });
    const attempt = { answer, lines: [...this.#lines], notes: [...this.#notes], aloud: [...this.#aloud] };
    this.#attempt = attempt;
    const say = async () => {
      const given = await this.#ask(attempt);
      if (this.#attempt !== attempt) return;
      this.#attempt = undefined;
      this.#take(attempt, given);
      if (!this.#attempt && (this.#lines.length > 0 || this.#notes.length > 0)) this.#answer();
    };
    void guardedAsync(this.services.log, 'call voice answer failed', say, { callId: this.needs.callId });
  }

  async #ask(attempt: Attempt): Promise<LineAnswer | undefined> {
    const { answer, lines, notes, aloud } = attempt;
    const spokeOver = this.#heardOfLast !== undefined && spokeOverNote(this.#heardOfLast);
    const again = this.#isRetry ? answerNowNote(this.speaker.team !== undefined) : spokeOver;
    const said = lines.length > 0 && [this.needs.moment(), again, personSaidText(this.services, lines)];
    try {
      return await this.model.say({
        input: joined('\n\n', [...aloud, ...notes, ...(said || [])]),
        signal: answer.signal,
        deadlineMs: answerMs,
        onText: (delta) => {
          if (this.#attempt === attempt && answer.add(delta) && lines.length > 0) this.#hasBegun = true;
        },
        onRestart: () => answer.restart(),
      });
    } catch (error) {
      if (this.#attempt !== attempt) return undefined;
      this.services.log.info('call voice gave no answer', { callId: this.needs.callId, error });
      if (lines.length > 0) this.needs.failed();
      return undefined;
    }
  }

  #take(attempt: Attempt, given: LineAnswer | undefined): void {
    const { answer, lines } = attempt;
    const parts = given ? answer.read(given.text) : [];
    const saysSomething = parts.some(({ agentId, say, now, next }) => (agentId && say) || now || next);
    const saysNothing = given !== undefined && lines.length > 0 && !answer.isShown && !saysSomething;
    const isOwed = this.#hasBegun || lines.some(({ body }) => questionMark.test(body));
    const wasRetry = this.#isRetry;
    if (saysNothing && !wasRetry && isOwed) {
      this.#settle(attempt, true);
      this.#isRetry = true;
      this.#answer();
      return;
    }
    const leavesIt = saysNothing && wasRetry && (this.#hasBegun || !parseVoiceAnswer(given.text).silent);
    this.#settle(attempt, given !== undefined, lines.length > 0);

    let isLost = false;
    for (const [index, part] of parts.entries()) {
      const told = answer.finish(index, part, given?.by);
      isLost ||= told === undefined;
      if (part.now || part.next) this.needs.passOn(part.agentId || this.speaker.agentId, part, lines, told ?? '');
    }
    answer.close();
    const last = lines.at(-1);
    if (last && (!given || leavesIt || isLost)) this.needs.deliver(last, this.speaker.agentId);
  }

  #newLine(agentId: string): TalkerLine {
    const { chatId, callId } = this.needs;
    return new TalkerLine(this.services, { chatId, callId, agentId, posted: (id) => void this.told.add(id) });
  }

  /** What went into the attempt is told; with `isAnswered` its lines are answered as well. */
  #settle({ lines, notes, aloud }: Attempt, wasHeard: boolean, isAnswered = false): void {
    const left = <Item>(all: Item[], gone: readonly Item[]) => all.filter((one) => !gone.includes(one));
    this.#notes = left(this.#notes, notes);
    if (wasHeard) this.#aloud = left(this.#aloud, aloud);
    if (!isAnswered) return;
    this.#lines = left(this.#lines, lines);
    this.#heardOfLast = undefined;
    this.#isRetry = false;
    this.#hasBegun = false;
  }
}
