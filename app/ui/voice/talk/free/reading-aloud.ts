import { callRecordOf } from '../../../../../common/chats/call-lines.ts';
import type { CallRecord, LiveCallState } from '../../../../../common/records/call.ts';
import type { Message } from '../../../../../common/records/message.ts';
import type { SpeechChannel, SpokenLine } from '../../speech-out/speech-queue.ts';
import type { Talk } from './talk.ts';

/** What decides which lines are read aloud, and how each begins. */
export interface LineFacts {
  /** Whether this person wrote the line. */
  isOwn(line: Message): boolean;
  nameOf(memberId: string): string;
  /** What of the agents' words in a call is left to be read aloud here: other devices may speak for them. */
  toRead(talk: Pick<Talk, 'callId' | 'holder'>): 'written' | 'spoken' | 'nothing';
}

interface FollowNeeds {
  facts: LineFacts;
  reading: ReadingAloud;
  /** The microphone serves this one. */
  isFirst(talk: Talk): boolean;
  changed(): void;
  /** The call ended, or went on without this device. */
  ended(talk: Talk, isLeft: boolean): void;
}

/** What the lines of a chat mean for the person's conversation with it. */
export class ChatFollower {
  constructor(private readonly needs: FollowNeeds) {}

  line(talk: Talk, line: Message, isNew: boolean): void {
    talk.seenSeq = Math.max(line.seq, talk.seenSeq ?? 0);
    const record = callRecordOf(line);
    if (record) this.#followCall(talk, record);
    const isOfCall = talk.callId !== undefined && line.meta.call?.id === talk.callId;
    const isSpoken = isOfCall && line.authorKind === 'agent' && line.meta.call?.voice === 'realtime';
    // What people say in a call wakes nobody, and so is silent.
    const isOfPerson = isOfCall && line.authorKind === 'human';
    if (line.kind === 'status' || (line.silent && !isSpoken && !isOfPerson)) return;
    if (line.authorKind === 'human' && this.needs.facts.isOwn(line)) {
      if (isOfCall) this.#followPerson(talk, line);
      return;
    }
    const isReply = line.authorKind === 'agent' || (line.authorKind === 'system' && isOfCall);
    if (isReply || isOfCall) talk.note(line);
    const isToRead = this.needs.facts.toRead(talk) === (isSpoken ? 'spoken' : 'written');
    if (isReply && isToRead && !talk.isElsewhere) this.#read(talk, line, isNew);
  }

  /** "Stop" means all that was still to be said, too. */
  call(talk: Talk, { callId, silencedAt }: LiveCallState): void {
    if (!silencedAt || callId !== talk.callId || silencedAt === talk.silencedAt) return;
    talk.silencedAt = silencedAt;
    this.needs.reading.silence(talk);
    this.needs.changed();
  }

  #read(talk: Talk, line: Message, isNew: boolean): void {
    const { reading, facts } = this.needs;
    const { id: messageId, authorId, meta } = line;
    const text = talk.replies.take(line, isNew);
    if (line.state !== 'streaming') talk.awaited = undefined;
    if (text) {
      const isOther = talk.speaker !== undefined && talk.speaker !== authorId;
      const name = isOther ? facts.nameOf(authorId) || meta.call?.name : undefined;
      talk.speaker = authorId;
      reading.add({ talk, messageId, words: { text }, name }, this.needs.isFirst(talk));
    }
    reading.settle();
    this.needs.changed();
  }

  /** The person's own line. It may have been said to another device, which then reads the answers. */
  #followPerson(talk: Talk, line: Message): void {
    talk.heard(line);
    if (!talk.isElsewhere) return;
    talk.note(line);
    talk.awaited = undefined;
    this.needs.reading.drop(talk);
    this.needs.changed();
  }

  #followCall(talk: Talk, record: CallRecord): void {
    if (record.id !== talk.callId || !talk.holder) return;
    const isLeft = talk.follow(record);
    if (isLeft || (record.endedAt !== undefined && talk.isIdle)) this.needs.ended(talk, isLeft);
    else if (record.endedAt !== undefined) {
      // What the person was saying still goes out, and may begin the next call.
      void talk.sent.then(() => talk.isEnded || this.#followCall(talk, record));
    }
  }
}

interface ReadLine {
  talk: Talk;
  messageId: string;
  words: SpokenLine;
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
    const words = opened(now.opening, line);
    this.lastText = words.text;
    this.#beginReply(line);
    this.needs.voice.speak(words, () => this.#done(now));
    this.#announce();
    this.needs.changed();
  }

  #done(line: ReadLine): void {
    if (this.#now !== line) return;
    this.#now = undefined;
    if (this.#reply) this.#reply.spokenChars += line.words.text.length + 1;
    this.settle();
    this.#next();
    this.needs.changed();
  }

  #announce(): void {
    const [next] = this.#waiting;
    if (next) this.needs.voice.ahead(opened(this.needs.opening(next), next));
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

function opened(opening: string, { words }: ReadLine): SpokenLine {
  return { ...words, text: opening + words.text };
}
