import type { SpeechChannel } from '../../speech-out/speech-queue.ts';
import type { Talk } from './talk.ts';

interface ReadLine {
  talk: Talk;
  messageId: string;
  text: string;
  /** Who says it, when that was somebody else before. */
  name?: string;
}

export interface Reading {
  callId: string;
  messageId: string;
  on: boolean;
  heardChars?: number;
}

interface ReadingNeeds {
  voice: Pick<SpeechChannel, 'speak' | 'cancel' | 'ahead'>;
  /** What comes before a line, such as "Office, Ada: ". */
  opening(line: ReadLine): string;
  /** For the runtime, which lets others speak afterwards. */
  report(reading: Reading): void;
  changed(): void;
}

/** Reads replies aloud, one after another, and tells which of them is being heard. */
export class ReadingAloud {
  /** What is being read, or was last: a microphone may hear it again. */
  lastText = '';
  #waiting: ReadLine[] = [];
  #now?: ReadLine & { opening: string };
  /** The reply under way, which may still be written, and how much of it was read. */
  #reply?: { talk: Talk; messageId: string; spokenChars: number };
  #isHeld = false;

  constructor(private readonly needs: ReadingNeeds) {}

  get now(): ReadLine | undefined {
    return this.#now;
  }

  queued(wanted: Talk): number {
    return this.#waiting.filter(({ talk }) => talk === wanted).length;
  }

  /** `first`: before the lines of other chats. */
  add(line: ReadLine, first: boolean): void {
    const other = first ? this.#waiting.findIndex(({ talk }) => talk !== line.talk) : -1;
    this.#waiting.splice(other < 0 ? this.#waiting.length : other, 0, line);
    if (this.#now) this.#announce();
    else this.#next();
  }

  /** While the person speaks, nothing begins. */
  hold(on: boolean): void {
    this.#isHeld = on;
    this.#next();
  }

  /** The rest of the reply that is being read is left out. */
  cut(): void {
    if (!this.#now) return;
    const { messageId } = this.#now;
    this.#waiting = this.#waiting.filter((line) => line.messageId !== messageId);
    this.#silence();
    this.#next();
  }

  /** The person wants to hear nothing of it any more, and has not heard what did not begin. */
  silence(talk: Talk): void {
    const begun = this.#reply?.messageId;
    const left = this.#waiting.flatMap((line) =>
      line.talk === talk && line.messageId !== begun ? line.messageId : [],
    );
    this.drop(talk);
    for (const messageId of new Set(left))
      this.#report(talk, { messageId, on: false, heardChars: talk.replies.leave(messageId, 0) });
  }

  /** Reads nothing more of what the chat has said so far. */
  drop(talk: Talk): void {
    this.#waiting = this.#waiting.filter((line) => line.talk !== talk);
    if (this.#reply?.talk === talk) this.#silence();
    this.#next();
  }

  /** All of the reply may have been read by now. */
  settle(): void {
    if (this.#now || !this.#reply) return;
    const { talk, messageId } = this.#reply;
    if (talk.replies.isOver(messageId) && !this.#waiting.some((line) => line.messageId === messageId)) this.#endReply();
  }

  #next(): void {
    if (this.#now || this.#isHeld) return;
    // Until the call stands, nobody could be told of it.
    const at = this.#waiting.findIndex(({ talk }) => !talk.isStarting);
    const [line] = at < 0 ? [] : this.#waiting.splice(at, 1);
    if (!line) return;
    const now = { ...line, opening: this.needs.opening(line) };
    this.#now = now;
    this.lastText = now.opening + line.text;
    this.#beginReply(line);
    this.needs.voice.speak(now.opening + line.text, () => this.#done(now));
    this.#announce();
    this.needs.changed();
  }

  #done(line: ReadLine): void {
    if (this.#now !== line) return;
    this.#now = undefined;
    if (this.#reply) this.#reply.spokenChars += line.text.length + 1;
    this.settle();
    this.#next();
    this.needs.changed();
  }

  #announce(): void {
    const [next] = this.#waiting;
    if (next) this.needs.voice.ahead(this.needs.opening(next) + next.text);
  }

  #silence(): void {
    const line = this.#now;
    this.#now = undefined;
    const spoken = line ? this.needs.voice.cancel() - line.opening.length : 0;
    if (!this.#reply) return;
    const { talk, messageId, spokenChars } = this.#reply;
    this.#endReply(talk.replies.leave(messageId, spokenChars + Math.max(0, spoken)));
  }

  #beginReply({ talk, messageId }: ReadLine): void {
    if (this.#reply?.messageId === messageId) return;
    this.#endReply();
    this.#reply = { talk, messageId, spokenChars: 0 };
    this.#report(talk, { messageId, on: true });
  }

  #endReply(heardChars?: number): void {
    const reply = this.#reply;
    this.#reply = undefined;
    if (!reply) return;
    const { talk, messageId } = reply;
    this.#report(talk, { messageId, on: false, ...(heardChars !== undefined && { heardChars }) });
  }

  #report({ callId }: Talk, reading: Omit<Reading, 'callId'>): void {
    if (callId) this.needs.report({ callId, ...reading });
  }
}
