import { keepNewest } from '../../../../../common/keep-newest.ts';
import type { Message } from '../../../../../common/records/message.ts';
import { speakablePrefix, speakableText } from '../../speech-text/speakable-text.ts';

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
export class SpokenReplies {
  readonly #replies = new Map<string, Reply>();

  /**
   * Gives the text that the line adds. An answer of the free voice is read while it is written. A line that was finished
   * before the person listened is not read because it changes.
   */
  take({ id, body, state, meta }: Message, isNew: boolean): string {
    const isStreaming = state === 'streaming';
    const known = this.#replies.get(id) ?? { text: '', isOver: !isNew && !isStreaming, stretch: 1 };
    this.#replies.set(id, known);
    keepNewest(this.#replies, kept);
    if (known.isOver) return '';
    known.isOver = !isStreaming;
    const text = state === 'failed' ? meta.error || failedText : speakableText(state === 'stopped' ? '' : body);
    const sayable = !isStreaming ? text : meta.call?.voice === 'talker' ? speakablePrefix(text) : '';
    known.stretch = body.length / (text.length || 1);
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
