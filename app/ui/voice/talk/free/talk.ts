import { callKey, callParticipants } from '../../../../../common/calls/call-participants.ts';
import { keepNewest } from '../../../../../common/keep-newest.ts';
import type { StartedCall } from '../../../../../common/methods/calls.ts';
import type { CallRecord } from '../../../../../common/records/call.ts';
import type { Message } from '../../../../../common/records/message.ts';
import { speakableText } from '../../speech-text/speakable-text.ts';
import { SpokenReplies } from './spoken-replies.ts';

const latelyKept = 4;

/** The person's conversation with one chat. */
export class Talk {
  isStarting = true;
  isEnded = false;
  callId?: string;
  /** This device's key in the call. */
  holder?: string;
  /** Another device holds the call. */
  joined = false;
  /** The person was in the call on another device before. */
  isBeside = false;
  /** Words that are not sent yet. */
  pending: string[] = [];
  /** How many lines are on their way. */
  sending = 0;
  /** Settles when all that was said so far has been sent. */
  sent: Promise<unknown> = Promise.resolve();
  /** Settles when the runtime has taken this device out of the call. */
  left?: Promise<unknown>;
  /** Stands for the line whose answer is expected. */
  awaited?: object;
  /** The person spoke over an answer, which their next line tells. */
  wasCut = false;
  /** Somebody else in the call does now, and soon cuts the answer off that is being read. */
  othersSpeak = false;
  spokenOver?: ReturnType<typeof setTimeout>;
  /** Runs while the PC that holds the call is out of reach. */
  unheld?: ReturnType<typeof setTimeout>;
  /** Who was read last. */
  speaker?: string;
  /** When the person last said "stop". */
  silencedAt?: number;
  /** Of the newest line that was followed: later ones may have come while the link was down. */
  seenSeq?: number;
  readonly replies = new SpokenReplies();
  /** The last lines of the call, which a microphone may hear again. */
  readonly #lately = new Map<string, string>();
  #sentSeq?: number;
  #heardSeq?: number;
  /** The call's record has named this device. Of one that joins it learns a little later. */
  #isListed = false;
  /** The person has no other device in the call: what they said through one that has left is answered to this one. */
  #isAlone = false;

  constructor(readonly chatId: string) {}

  get lately(): string[] {
    return [...this.#lately.values()];
  }

  note({ id, body }: Message): void {
    this.#lately.delete(id);
    this.#lately.set(id, speakableText(body));
    keepNewest(this.#lately, latelyKept);
  }

  get isIdle(): boolean {
    return this.sending === 0 && this.pending.length === 0 && !this.isEnded;
  }

  join({ callId, holder, joined, apart, live }: StartedCall): void {
    const isBeside = joined === true && apart !== true;
    Object.assign(this, { callId, holder, joined: joined === true, isBeside, silencedAt: live?.silencedAt });
  }

  hasSent({ seq, meta }: Message): void {
    this.#sentSeq = Math.max(seq, this.#sentSeq ?? 0);
    this.callId = meta.call?.id ?? this.callId;
  }

  /** A line of the person in this call. */
  heard({ seq }: Message): void {
    this.#heardSeq = Math.max(seq, this.#heardSeq ?? 0);
  }

  /** The person speaks to the call through another device, which reads the answers too. */
  get isElsewhere(): boolean {
    if (this.sending > 0 || this.#isAlone) return false;
    if (this.#heardSeq === undefined) return this.isBeside && this.#sentSeq === undefined;
    return this.#heardSeq > (this.#sentSeq ?? 0);
  }

  /** Takes what the call's record says now. True when this device is out of it: the call was moved, or has ended. */
  follow(record: CallRecord): boolean {
    if (!this.holder) return false;
    if (this.joined && record.endedAt !== undefined) return true;
    const devices = callParticipants(record);
    const own = devices.find((device) => callKey(device) === this.holder);
    if (!own) return this.#isListed || !this.joined;
    this.#isListed = true;
    this.#isAlone = devices.every((device) => device === own || device.personId !== own.personId);
    return false;
  }
}
