import { callRecordOf } from '../../../../../common/chats/call-lines.ts';
import type { CallRecord, LiveCallState } from '../../../../../common/records/call.ts';
import type { Message } from '../../../../../common/records/message.ts';
import type { ReadingAloud } from './reading-aloud.ts';
import type { Talk } from './talk.ts';

interface FollowNeeds {
  reading: ReadingAloud;
  /** Whether this person wrote the line. */
  isOwn(line: Message): boolean;
  nameOf(memberId: string): string;
  /** What of the agents' words in a call is left to be read aloud here. */
  toRead(talk: Talk): 'written' | 'spoken' | 'nothing';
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
    if (line.authorKind === 'human' && this.needs.isOwn(line)) {
      if (isOfCall) this.#followPerson(talk, line);
      return;
    }
    const isReply = line.authorKind === 'agent' || (line.authorKind === 'system' && isOfCall);
    if (isReply || isOfCall) talk.note(line);
    const isToRead = this.needs.toRead(talk) === (isSpoken ? 'spoken' : 'written');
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
    const { reading, nameOf } = this.needs;
    const { id: messageId, authorId, meta } = line;
    const text = talk.replies.take(line, isNew);
    if (line.state !== 'streaming') talk.awaited = undefined;
    if (text) {
      const isOther = talk.speaker !== undefined && talk.speaker !== authorId;
      const name = isOther ? nameOf(authorId) || meta.call?.name : undefined;
      talk.speaker = authorId;
      reading.add({ talk, messageId, text, name }, this.needs.isFirst(talk));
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
