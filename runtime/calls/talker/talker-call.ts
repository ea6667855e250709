import { OstrelError } from '../../../common/errors.ts';
import type { Message } from '../../../common/records/message.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { LineAnswer, TextConversation } from '../../models/helper-calls/text-conversation.ts';
import { joined } from '../../org/agent-texts/wording.ts';
import type { Services } from '../../services.ts';
import { answerNowNote, personSaidText, spokeOverNote } from '../words/talker/talker-notes.ts';
import { parseVoiceAnswer, speakablePrefix, type VoiceAnswer } from '../words/talker/voice-answer.ts';
import { sayablePrefix } from './sayable-prefix.ts';
import { TalkerLine } from './talker-line.ts';
import { answerSpeaker, type TalkerSpeaker } from './talker-team.ts';

const answerMs = 12 * secondMs;
const questionMark = /[?？؟]/;

export interface TalkerCallNeeds {
  chatId: string;
  callId: string;
  text: TextConversation;
  /** The agent's own work answers the line. */
  deliver(line: Message, agentId: string): void;
  /** The agent speaks, and so takes part. */
  speaks(agentId: string): void;
  passOn(agentId: string, answer: VoiceAnswer, lines: readonly Message[], told: string): void;
  /** No model can answer now. */
  unavailable(): void;
}

interface Attempt {
  abort: AbortController;
  row: TalkerLine;
  lines: Message[];
  notes: string[];
  aloud: string[];
  text: string;
  /** Nobody is to speak by this answer. */
  isMute: boolean;
}

/** The free voice in one call: what was heard and not yet answered, and the answer that a model gives now. */
export class TalkerCall {
  /** Ids of lines and runs that it knows of. */
  readonly told = new Set<string>();
  #lines: Message[] = [];
  /** To say now. */
  #notes: string[] = [];
  /** To know. */
  #aloud: string[] = [];
  readonly #keys = new Map<string, string>();
  #attempt?: Attempt;
  /** The person spoke on before they heard anything of the last answer. */
  #spokeOver = false;
  #isRetry = false;
  #hasBegun = false;
  #isClosed = false;

  constructor(
    private readonly services: Services,
    readonly needs: TalkerCallNeeds,
    public speaker: TalkerSpeaker,
  ) {}

  heard(line: Message): void {
    this.#lines.push(line);
    this.#isRetry = false;
    const running = this.#attempt;
    if (running?.row.shown && !line.meta.speech?.cut) return;
    if (running) {
      this.#spokeOver ||= running.lines.length > 0 && !running.row.shown;
      this.cut();
    }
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

  /** Ends the answer of now; what was shown of it stays. */
  cut(): void {
    const running = this.#attempt;
    this.#attempt = undefined;
    if (!running) return;
    running.abort.abort();
    running.row.close(running.row.shown?.body ?? '');
  }

  /** Gives the last line that nobody has answered. */
  close(): Message | undefined {
    this.#isClosed = true;
    this.cut();
    return this.#lines.at(-1);
  }

  #answer(): void {
    if (this.#isClosed) return;
    const { chatId, callId } = this.needs;
    const attempt: Attempt = {
      abort: new AbortController(),
      row: new TalkerLine(this.services, { chatId, callId, agentId: this.speaker.agentId }),
      ...{ lines: [...this.#lines], notes: [...this.#notes], aloud: [...this.#aloud], text: '', isMute: false },
    };
    this.#attempt = attempt;
    const say = async () => {
      const answer = await this.#ask(attempt);
      if (this.#attempt !== attempt) return;
      this.#attempt = undefined;
      this.#take(attempt, answer);
      if (!this.#attempt && (this.#lines.length > 0 || this.#notes.length > 0)) this.#answer();
    };
    void guardedAsync(this.services.log, 'call voice answer failed', say, { callId });
  }

  async #ask(attempt: Attempt): Promise<LineAnswer | undefined> {
    const { lines, notes, aloud, abort } = attempt;
    const again = this.#isRetry ? answerNowNote(this.speaker.team !== undefined) : this.#spokeOver && spokeOverNote;
    const said = lines.length > 0 && [again, personSaidText(this.services, lines)];
    try {
      return await this.needs.text.say({
        input: joined('\n\n', [...aloud, ...notes, ...(said || [])]),
        signal: abort.signal,
        deadlineMs: answerMs,
        onText: (delta) => this.#stream(attempt, delta),
        onRestart: () => {
          attempt.text = '';
        },
      });
    } catch (error) {
      if (this.#attempt !== attempt) return undefined;
      this.services.log.info('call voice gave no answer', { callId: this.needs.callId, error });
      if (error instanceof OstrelError && error.code === 'unavailable') this.needs.unavailable();
      return undefined;
    }
  }

  #stream(attempt: Attempt, delta: string): void {
    attempt.text += delta;
    if (this.#attempt !== attempt || attempt.isMute) return;
    const agentId = answerSpeaker(this.speaker, attempt.text);
    attempt.isMute = agentId === '';
    if (!agentId) return;
    if (attempt.lines.length > 0 && speakablePrefix(attempt.text).trim()) this.#hasBegun = true;
    const text = sayablePrefix(attempt.text);
    if (text.length <= (attempt.row.shown?.body.length ?? 0)) return;
    attempt.row.speaks(agentId);
    attempt.row.write(text);
  }

  #take(attempt: Attempt, given: LineAnswer | undefined): void {
    const { row, lines } = attempt;
    const { speaker } = this;
    const shown = row.shown?.body ?? '';
    const answer = parseVoiceAnswer(given?.text ?? '');
    const agentId = given ? answerSpeaker(speaker, given.text) : undefined;
    const text = agentId && !answer.silent ? answer.say || shown : '';
    const passesOn = answer.now !== undefined || answer.next !== undefined;
    const saysNothing = given !== undefined && lines.length > 0 && !shown && !text && !passesOn;
    const isOwed = this.#hasBegun || lines.some(({ body }) => questionMark.test(body));
    const wasRetry = this.#isRetry;
    if (saysNothing && !wasRetry && isOwed) {
      this.#settle(attempt, true);
      this.#isRetry = true;
      this.#answer();
      return;
    }
    const leavesIt = saysNothing && wasRetry && (this.#hasBegun || !answer.silent);
    this.#settle(attempt, given !== undefined, lines.length > 0);

    const last = lines.at(-1);
    const deliver = () => last && this.needs.deliver(last, speaker.agentId);
    if (!given || leavesIt) {
      row.close(shown);
      deliver();
      return;
    }
    if (agentId) {
      if (text) this.needs.speaks(agentId);
      row.speaks(agentId);
    }
    const stored = guarded(this.services.log, 'call voice line not stored', () => row.close(text || shown, given.by));
    if (text && !stored) deliver();
    if (passesOn) this.needs.passOn(agentId || speaker.agentId, answer, lines, text);
  }

  /** What went into the attempt is told; with `isAnswered` its lines are answered as well. */
  #settle({ lines, notes, aloud }: Attempt, wasHeard: boolean, isAnswered = false): void {
    const left = <Item>(all: Item[], gone: readonly Item[]) => all.filter((one) => !gone.includes(one));
    this.#notes = left(this.#notes, notes);
    if (wasHeard) this.#aloud = left(this.#aloud, aloud);
    if (!isAnswered) return;
    this.#lines = left(this.#lines, lines);
    this.#spokeOver = false;
    this.#isRetry = false;
    this.#hasBegun = false;
  }
}
