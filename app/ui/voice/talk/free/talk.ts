import { withAsksSaid } from '../../../../../common/blocks/message/block-words.ts';
import { type CallDevice, callKey, windowAddress } from '../../../../../common/calls/call-ids.ts';
import { callParticipants } from '../../../../../common/calls/call-participants.ts';
import { keepNewest } from '../../../../../common/keep-newest.ts';
import type { StartedCall } from '../../../../../common/methods/calls.ts';
import type { CallRecord } from '../../../../../common/records/call.ts';
import type { Message } from '../../../../../common/records/message.ts';
import { brokenOffText } from '../../../data/lines/line-preview.ts';
import { readablePart, speakablePrefix, speakableText, speakableWords } from '../../speech-text/speakable-text.ts';

const latelyKept = 4;

/** The person's conversation with one chat. */
export class Talk {
  isStarting = true;
  isEnded = false;
  callId?: string;
  /** This device's key in the call. */
  holder?: CallDevice;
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
    this.#lately.set(id, speakableText(withAsksSaid(body)));
    keepNewest(this.#lately, latelyKept);
  }

  get isIdle(): boolean {
    return this.sending === 0 && this.pending.length === 0 && !this.isEnded;
  }

  join({ callId, holder, joined, apart, live }: StartedCall): void {
    const isBeside = joined === true && apart !== true;
    Object.assign(this, { callId, holder, joined: joined === true, isBeside, silencedAt: live?.silencedAt });
  }

  /** False when another device had heard the same words, and sent them first: it has the answer, too. */
  hasSent({ seq, meta: { call } }: Message): boolean {
    this.callId = call?.id ?? this.callId;
    if (call?.participant && this.holder && !windowAddress(this.holder).endsWith(`/${call.participant}`)) return false;
    this.#sentSeq = Math.max(seq, this.#sentSeq ?? 0);
    return true;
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

const kept = 100;
const failedText = 'The voice reply failed.';

interface Reply {
  /** So much of it was given out to be read. */
  text: string;
  /** Nothing more of it is read. */
  isOver: boolean;
  /** How many characters of the line make one that is read. */
  stretch: number;
}

/** What of a chat's replies is still to be read aloud. */
class SpokenReplies {
  readonly #replies = new Map<string, Reply>();

  /**
   * Gives the text that the line adds. An answer of the free voice is read while it is written. A line that was finished
   * before the person listened is not read because it changes.
   */
  take({ id, authorId, body, state, meta }: Message, isNew: boolean): string {
    const isStreaming = state === 'streaming';
    const known = this.#replies.get(id) ?? { text: '', isOver: !isNew && !isStreaming, stretch: 1 };
    this.#replies.set(id, known);
    keepNewest(this.#replies, kept);
    if (known.isOver) return '';
    known.isOver = !isStreaming;
    const failure = meta.error ? brokenOffText({ authorId, state, meta }) : failedText;
    const words = state === 'failed' ? failure : speakableWords(state === 'stopped' ? '' : withAsksSaid(body));
    const text = readablePart(words);
    const sayable = !isStreaming ? text : meta.call?.voice === 'talker' ? speakablePrefix(text) : '';
    known.stretch = body.length / (words.length || 1);
    if (sayable.length <= known.text.length && isStreaming) return '';
    const more = sayable.startsWith(known.text) ? sayable.slice(known.text.length).trim() : sayable;
    known.text = sayable;
    return more;
  }

  isOver(id: string): boolean {
    return this.#replies.get(id)?.isOver ?? true;
  }

  /** The rest is not read. Gives how many characters of the line were heard. */
  leave(id: string, spokenChars: number): number {
    const reply = this.#replies.get(id);
    if (reply) reply.isOver = true;
    return Math.round(spokenChars * (reply?.stretch ?? 1));
  }
}
