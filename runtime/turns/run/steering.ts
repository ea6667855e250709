import { lineLevels, messageLevel } from '../../../common/chats/line-levels.ts';
import type { Message } from '../../../common/records/message.ts';
import { asLines } from '../../../common/text/wording.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Engine, SteerHaste } from '../../engines/contract/engine.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import type { Quotes } from '../../org/chat-blocks/delivery-notes.ts';
import { type ReadSoFar, readThroughSeq, type TurnReading } from '../../org/delivery/read-through.ts';
import type { Services } from '../../services.ts';
import { lackedTools } from '../../tools/offer/lacked-tools.ts';
import { placeOfWords } from '../answer/words-place.ts';
import { noteAnswered } from '../input/answered-line.ts';
import { changedLineText, formerTexts, type Remembered } from '../input/changed-lines.ts';
import { attachmentsAfter, chatDelta } from '../input/chat-delta.ts';
import { belongToTurn } from '../input/speakers.ts';
import { namesOtherModel } from '../route/route-plan.ts';
import type { Turn } from './turn.ts';

/** How long new lines wait for the texts of files among them. */
const textsWaitMs = 10 * secondMs;

const elsewhereText = (chatId: string) =>
  `My closing text is not heard there: what I say to this goes into a <chat to="${chatId}"> block.`;

interface Delivery {
  chatId: string;
  after: number;
  /** By which the engine knows the text. */
  taken?(): void;
}

interface Reading extends TurnReading {
  unconfirmed: readonly Delivery[];
  /** The line of its own chat after which the attempt began to read. */
  fromSeq: number;
  others: Map<string, number>;
  /** What of its own chat it leaves to turns for other people. */
  left: readonly Message[];
}

interface Told {
  retry: () => void;
  arrived: boolean;
}

interface Sending {
  /** Called once the text has entered the model's input, as far as the engine can say. */
  arrived?(): void;
  /** Gets what the engine knows the text by. */
  handing?(taken: () => void): void;
  marks?: string;
  haste?: SteerHaste;
}

/** Lets lines and notes into a turn while its engine runs, and knows how far the turn has read. */
export class Steering {
  /** Of the latest attempt; absent until the first has its input. */
  reading?: Reading;
  /** A person's line came in while it ran. */
  personSpoke = false;
  changesHeard = 0;
  readonly #onWords: (() => void)[] = [];
  /** What told it of changed lines. From another PC, a change and its note may come in one after the other. */
  readonly #changesTold = new Set<string>();
  /** The changed lines of which the model has read so, and not in the chat itself. */
  readonly changesRead = new Set<string>();
  /** What it could take up from earlier turns. */
  remembered: Remembered = new Map();
  #engine?: Engine;
  #answeredSeq = 0;
  /** How far it has read its own chat by a tool. */
  #readByTool = 0;
  #taking: Promise<unknown> = Promise.resolve();
  /** The texts that quote lines and wait for the model's next step. */
  readonly #quoting = new Map<Quotes, () => void>();
  readonly #told: Told[] = [];
  /** Of these, what it has to read before its next step. */
  readonly #first = new Map<Told, { text: string; taken?: () => void }>();

  constructor(
    private readonly services: Services,
    private readonly turn: Turn,
  ) {}

  startReading(fromSeq: number, lastSeq: number, left: readonly Message[] = []): void {
    this.reading = { fromSeq, lastSeq, steeredSeq: lastSeq, others: new Map(), unconfirmed: [], left };
    for (const note of this.#told) note.arrived = false;
  }

  attach(engine: Engine | undefined): void {
    this.#engine = engine;
  }

  /** The line up to which the model has surely read a chat in this turn; 0 for none. */
  readThrough(chatId: string): number {
    const ownChatId = this.turn.work.conversationId;
    const given = this.reading ? readThroughSeq(this.reading, chatId, ownChatId) : 0;
    return chatId === ownChatId ? Math.max(given, this.#readByTool) : given;
  }

  /** The same for each chat that it has read, as it stands now. */
  readSoFar(): ReadSoFar {
    const chatIds = [this.turn.work.conversationId ?? [], ...(this.reading?.others.keys() ?? [])].flat();
    return new Map(chatIds.map((chatId) => [chatId, this.readThrough(chatId)]));
  }

  /** The same, with what was handed in and may not have been read yet. */
  handedThrough(chatId: string): number {
    const reading = this.reading && { ...this.reading, unconfirmed: [] };
    const handed = reading ? readThroughSeq(reading, chatId, this.turn.work.conversationId) : 0;
    return Math.max(handed, this.readThrough(chatId));
  }

  hasLine({ id, conversationId, seq }: Message): boolean {
    return this.handedThrough(conversationId) >= seq || this.remembered.has(id);
  }

  /** The model has answered what it had read by now. */
  noteAnswered(): void {
    const { reading } = this;
    const chatId = this.turn.work.conversationId;
    if (!reading || !chatId) return;
    // Another engine may not have read yet what it was handed.
    this.#answeredSeq = this.#engine?.steerConfirms ? this.readThrough(chatId) : reading.lastSeq;
  }

  /** From now on, the turn is about the lines that came after those it has answered. Gives the last of these. */
  beginAnew(): number {
    const { reading } = this;
    const chatId = this.turn.work.conversationId;
    if (reading && chatId) [reading.fromSeq, reading.lastSeq] = [this.#answeredSeq, this.readThrough(chatId)];
    return this.#answeredSeq;
  }

  /** Takes back the lines of a chat that wait for the model's next step: one of them has changed. */
  takeBack(chatId: string): void {
    const { reading } = this;
    if (!reading) return;
    for (const delivery of reading.unconfirmed.toReversed()) {
      if (delivery.chatId !== chatId || !delivery.taken || !this.#engine?.recall?.(delivery.taken)) continue;
      reading.unconfirmed = reading.unconfirmed.filter((other) => other !== delivery);
      if (chatId === this.turn.work.conversationId) reading.steeredSeq = delivery.after;
      else reading.others.set(chatId, delivery.after);
    }
  }

  /** Takes back what quotes lines of a chat and waits for the model's next step, to be written as they read now. */
  quoteAnew(chatId: string): void {
    for (const [quotes, taken] of [...this.#quoting]) {
      if (quotes.chatId !== chatId || !this.#engine?.recall?.(taken)) continue;
      this.#quoting.delete(quotes);
      quotes.takenBack();
    }
  }

  noteRead(seq: number): void {
    this.#readByTool = Math.max(this.#readByTool, seq);
  }

  /** What has come into its own chat since the attempt read that, unless all of it can wait until the agent is idle. */
  async takeMissedLines(): Promise<void> {
    const chatId = this.turn.work.conversationId;
    if (!chatId || !this.reading) return;
    const missed = this.services.chats.messages(chatId, { afterSeq: this.reading.steeredSeq });
    if (missed.some((line) => lineLevels[messageLevel(line)].reaches !== 'idle')) await this.takeLines(chatId);
  }

  /** The chat's new lines, one call at a time, so that none goes in twice. Says whether the turn has them all. */
  takeLines(chatId: string): Promise<boolean> {
    const take = () =>
      guardedAsync(this.services.log, 'message fold failed', () => this.#takeLines(chatId), { chatId });
    const taken = this.#taking.then(take).then(Boolean);
    this.#taking = taken;
    return taken;
  }

  /** A line was edited or deleted. Only a turn that knows it hears of that; what others have said behind it waits for theirs. */
  async hearChange(line: Message): Promise<void> {
    const { conversationId: chatId, id, seq } = line;
    const wasHanded = this.handedThrough(chatId) >= seq;
    if (!wasHanded && !this.remembered.has(id)) return;
    // An agent's voice that was cut short takes no order back.
    if (!line.meta.call?.spoken) this.changesHeard++;
    const former = formerTexts(this.services, this.turn, this.remembered, line);
    if (wasHanded) {
      this.takeBack(chatId);
      if ((await this.takeLines(chatId)) && !former) return;
    }
    const note = changedLineText(this.services, this.turn, line, { isApart: !wasHanded });
    const text = note && note + former;
    if (!text || this.#changesTold.has(text)) return;
    this.#changesTold.add(text);
    if (!(await this.send(text, { arrived: () => this.changesRead.add(id) }))) this.#changesTold.delete(text);
  }

  async tell(text: string, retry: () => void = () => {}, haste?: SteerHaste): Promise<boolean> {
    const note = { retry, arrived: false };
    const arrived = () => {
      note.arrived = true;
    };
    if (!(await this.send(text, { arrived, haste }))) return false;
    this.#told.push(note);
    this.turn.note({ told: true });
    return true;
  }

  /**
   * What it works by has changed: no step that it asks for without knowing this is taken. Where the engine has not shown it
   * to the model by then, it comes in place of that step.
   */
  async tellFirst(text: string, retry: () => void): Promise<void> {
    this.changesHeard++;
    const [note, news] = [
      { retry, arrived: false },
      { text, taken: undefined as (() => void) | undefined },
    ];
    this.#told.push(note);
    this.#first.set(note, news);
    const arrived = () => {
      note.arrived = true;
      this.#first.delete(note);
    };
    const handing = (taken: () => void) => {
      news.taken = taken;
    };
    const sent = this.send(text, { arrived, handing });
    // A long command goes on by itself.
    this.#endWaits();
    if (await sent) this.turn.note({ told: true });
  }

  /** What the model has to read in place of the step that it asks for; empty when it knows all. */
  takeFirst(): string {
    const unread = [...this.#first];
    this.#first.clear();
    // As long as it waits to be read, the engine takes no other step that the model asked for in the same answer.
    const asked = new Set(this.services.tools.atHand.of(this.turn.runId).map((call) => JSON.stringify(call)));
    for (const [note, { taken }] of unread) {
      if (taken && asked.size < 2) this.#engine?.recall?.(taken);
      note.arrived = true;
    }
    return unread.map(([, { text }]) => text).join('\n');
  }

  /** Hands in a text that may quote lines of a chat. */
  async quote(text: string, quotes?: Quotes): Promise<boolean> {
    if (!quotes) return this.send(text);
    const settle = () => this.#quoting.delete(quotes);
    const handing = (taken: () => void) => this.#quoting.set(quotes, taken);
    const taken = await this.send(text, { arrived: settle, handing, marks: quotes.marks });
    if (!taken) settle();
    return taken;
  }

  async send(written: string, { arrived, handing, marks, haste }: Sending = {}): Promise<boolean> {
    const engine = this.#engine;
    if (!engine?.steer || this.turn.signal.aborted) return false;
    const { services, turn } = this;
    const text = asLines([written, lackedTools(written, { services, mode: turn.work.agent.mode, runId: turn.runId })]);
    const arrive = () => {
      if (this.#engine === engine) this.services.ledger.recording.get(this.turn.runId)?.heard(text, marks);
      arrived?.();
    };
    handing?.(arrive);
    const taken = await engine.steer(this.turn.runId, text, engine.steerConfirms ? arrive : undefined, haste);
    // An answer that comes after the attempt's end counts for nothing.
    if (!taken || this.#engine !== engine) return false;
    if (!engine.steerConfirms) arrive();
    return true;
  }

  /** Hands back the notes that the turn took and did not work with. */
  end(finished: boolean): void {
    for (const { retry, arrived } of this.#told)
      if (!arrived || !finished) guarded(this.services.log, 'missed note not handed back', retry);
  }

  /** Settles when a person's line or a change has come in that the model reads after its step. */
  nextWords(): Promise<void> {
    return new Promise((resolve) => this.#onWords.push(resolve));
  }

  #hearPerson(): void {
    this.personSpoke = true;
    this.#endWaits();
  }

  #endWaits(): void {
    for (const tell of this.#onWords.splice(0)) tell();
  }

  async #takeLines(chatId: string): Promise<boolean> {
    const { services, turn, reading } = this;
    if (!reading || !this.#engine) return false;
    const agentId = turn.work.agent.id;
    const own = chatId === turn.work.conversationId;
    const after = own ? reading.steeredSeq : (reading.others.get(chatId) ?? readSeqOf(services, agentId, chatId));
    // Only text can be handed in. It says where a picture lies and what shows it: were the picture to wait for the next
    // turn, so would each line behind it.
    const delta = () => chatDelta(services, agentId, chatId, after, { runId: turn.runId });
    if (delta().pending) {
      const attached = attachmentsAfter(services, agentId, chatId, after);
      await waitAtMost(textsWaitMs, services.attachmentTexts.prepare(attached));
    }
    const { text, count, lastSeq, pending, speakers, answered } = delta();
    if (!text) return true;
    if (pending || reading !== this.reading) return false;
    if (!speakers.every((one) => belongToTurn(services, turn.runId, one))) return false;
    if (namesOtherModel(services, turn, chatId, after)) return false;

    noteAnswered(services, turn.runId, answered);
    const delivery: Delivery = { chatId, after };
    const settle = () => {
      reading.unconfirmed = reading.unconfirmed.filter((other) => other !== delivery);
    };
    reading.unconfirmed = [...reading.unconfirmed, delivery];
    // Said before the engine answers: a line that changes meanwhile is taken back to where it began.
    const handed = (seq: number) => {
      if (own) reading.steeredSeq = seq;
      else reading.others.set(chatId, seq);
    };
    handed(lastSeq);
    const handing = (taken: () => void) => {
      delivery.taken = taken;
    };
    const arrived = () => {
      settle();
      const [last] = services.chats.messages(chatId, { beforeSeq: lastSeq + 1, limit: 1 });
      if (last) turn.show({ heard: { ...turn.activity.heard, [chatId]: last.createdAt } });
    };
    const isHeard = own || placeOfWords(services, turn).to === chatId;
    const told = isHeard ? text : `${text}\n\n${elsewhereText(chatId)}`;
    if (!(await this.send(told, { arrived, handing }))) {
      settle();
      handed(after);
      return false;
    }
    if (speakers.some(({ person }) => person)) this.#hearPerson();
    turn.note({ steered: true, lines: count, conversationId: chatId });
    return true;
  }
}
