import type { Message } from '../../../common/records/message.ts';
import { joined } from '../../../common/text/wording.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { LineAnswer, TextConversation } from '../../models/helper-calls/text-conversation.ts';
import type { Services } from '../../services.ts';
import { answerNowNote, notStopped, personSaidText, spokeOverNote } from '../words/talker/talker-notes.ts';
import { parseVoiceAnswer, speakerParts, spokenSoFar, type VoiceAnswer } from '../words/talker/voice-answer.ts';
import { TalkerLine } from './talker-line.ts';
import { answerSpeaker, type TalkerSpeaker } from './talker-team.ts';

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
  /** With these lines the agents' work is stopped. False when that is not for whoever said them. */
  stop(lines: readonly Message[]): boolean;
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

  /** What the model was not told yet of the agents' work is not for whoever hears it now. Its rules stay. */
  dropNotes(): void {
    const rules = [...this.#keys.values()];
    this.#notes = this.#notes.filter((note) => rules.includes(note));
    this.#aloud = this.#aloud.filter((note) => rules.includes(note));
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
    const saysSomething = parts.some(({ agentId, say, now, next, stop }) => (agentId && say) || now || next || stop);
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
    // Before the voice says so: being silenced, the devices would leave that out.
    const isRefused = lines.length > 0 && parts.some(({ stop }) => stop) && !this.needs.stop(lines);

    let isLost = false;
    // One for each agent, however often it speaks: a second one to the same words would count as done with the first.
    const orders = new Map<string, { now?: string; next?: string; told: string }>();
    for (const [index, part] of parts.entries()) {
      const told = isRefused ? '' : answer.finish(index, part, given?.by);
      isLost ||= told === undefined;
      if (!part.now && !part.next) continue;
      const agentId = part.agentId || this.speaker.agentId;
      const before = orders.get(agentId);
      orders.set(agentId, {
        now: joined(' ', [before?.now, part.now]) || undefined,
        next: joined(' ', [before?.next, part.next]) || undefined,
        told: joined(' ', [before?.told, told]),
      });
    }
    for (const [agentId, { told, ...order }] of orders) this.needs.passOn(agentId, order, lines, told);
    answer.close();
    if (isRefused) this.note(notStopped, { say: true });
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

/** What one agent says in an answer, and passes on. */
interface AnswerPart extends VoiceAnswer {
  /** Empty when nobody speaks. */
  agentId: string;
}

interface AnswerNeeds {
  newLine(agentId: string): TalkerLine;
  /** The agent speaks, and so takes part. */
  speaks(agentId: string): void;
}

/** One answer of the free voice's model, with a line in the chat for each agent that speaks in it. */
class TalkerAnswer {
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
      hasBegun ||= spokenSoFar(part).trim() !== '';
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

/** Its end is heard as one, so it has to be one. */
const shortestSentence = 15;
const shortestClause = 8;
const sentenceEnd = /(?:[.!?…]["'”’»)\]]*(?=\s|$)|\n)/g;
const abbreviations =
  /(?:^|[\s(])(?:ca|bzw|usw|etc|vgl|ggf|evtl|inkl|zzgl|bspw|Nr|Dr|Prof|Hr|Fr|St|Str|Tel|Mio|Mrd|Mr|Mrs|Ms|Jr|vs|approx|[\p{L}\d]|(?:\p{L}\.)+\p{L})$/iu;

/** Of an answer that is still being written, what can be read aloud already: whole sentences, else a first clause. */
function sayablePrefix(answer: string): string {
  const text = spokenSoFar(answer);
  let end = 0;
  for (const { 0: mark, index } of text.matchAll(sentenceEnd)) {
    const at = index + mark.length;
    if (at - end >= shortestSentence && !isWithin(text, mark, index)) end = at;
  }
  return text.slice(0, end || clauseEnd(text)).trim();
}

/** "z.B." and "3. Mai" end no sentence. */
function isWithin(text: string, mark: string, index: number): boolean {
  if (!mark.startsWith('.')) return false;
  return abbreviations.test(text.slice(0, index)) || /^\s+\p{Ll}/u.test(text.slice(index + mark.length));
}

function clauseEnd(text: string): number {
  const comma = /,(?=\s|$)/g;
  for (const { index } of text.matchAll(comma)) {
    const isNumber = index === text.length - 1 && /\d/.test(text[index - 1] ?? '');
    if (index >= shortestClause && !isNumber) return index + 1;
  }
  return 0;
}
