import { keywordsOf } from '../../../../common/text/keywords.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import type { VoiceEvents } from '../../voices/voice-engine.ts';

// Without events for turns, silence ends an answer, and also what the person says.
const answerPauseMs = 2 * secondMs;
const personPauseMs = 3 * secondMs;
/** What is said later answers nobody any more. */
const replyMs = 10 * secondMs;

/** Makes turns out of the words that a live voice hears and says, which come as they are spoken. */
export class LiveTurns {
  /** The provider tells when a turn ends. */
  told = false;
  answering = false;
  /** Of the person, most recently. */
  lastHeard = '';
  /** The person spoke, or something was to be said, since the last answer. */
  #asked = true;
  /** While it runs, the person has spoken and was not answered yet. */
  #replyDue?: NodeJS.Timeout;
  /** What it was told to say, and has not said yet. */
  #told = '';
  /** It answers the person, as far as its words show, and says later what it was told meanwhile. */
  #isReply = false;
  #heard = '';
  #said = '';
  /** So much of the answer had been said when it was silenced. */
  #silencedAt?: number;
  /** Words of the person's turn were reported already. */
  #reported = false;
  #personSpeaks = false;
  /** A device hears the person's sound, and tells of it. */
  #deviceHears = false;
  #answerPause?: NodeJS.Timeout;
  #personPause?: NodeJS.Timeout;

  constructor(private readonly events: VoiceEvents) {}

  tell(text: string): void {
    this.#asked = true;
    this.#told = `${this.#told} ${text}`.trim();
  }

  personTurn(): void {
    this.#asked = true;
  }

  /** From the device's microphone, which knows better than the words. */
  personSound(speaks: boolean): void {
    this.#deviceHears = true;
    this.#setPersonSpeaks(speaks);
  }

  personWords(text: string): void {
    this.#asked = true;
    this.#heard += text;
    if (!this.#deviceHears) this.#setPersonSpeaks(true);
    clearTimeout(this.#personPause);
    this.#personPause = setTimeout(() => this.flushHeard(), personPauseMs).unref();
    const words = this.#heard.trim();
    if (words) this.events.heardPartial(words);
  }

  /** `whole` is the provider's last word on the turn. */
  personDone(whole: string): void {
    this.#asked = true;
    if (whole && !this.#reported) this.#heard = whole;
    this.flushHeard();
    this.#reported = false;
  }

  flushHeard(): void {
    clearTimeout(this.#personPause);
    if (!this.#deviceHears) this.#setPersonSpeaks(false);
    const text = this.#heard.trim();
    this.#heard = '';
    if (!/[\p{L}\p{N}]/u.test(text)) return;
    this.lastHeard = text;
    this.#setReplyDue(true);
    this.#reported = true;
    this.events.heard(text);
  }

  start(): void {
    if (this.answering) return;
    this.answering = true;
    this.#isReply = this.#replyDue !== undefined && this.#told !== '';
    if (this.#isReply) this.events.answerStarted({ isReply: true });
    else this.events.answerStarted();
  }

  answerWords(text: string): void {
    this.start();
    this.#said += text;
    const said = this.#said.trim();
    this.#compare(said);
    this.events.answerDelta(said ? { text: said, heardChars: said.length } : undefined);
    clearTimeout(this.#answerPause);
    if (!this.told) this.#answerPause = setTimeout(() => this.finish(), answerPauseMs).unref();
  }

  /** Nobody hears the rest of the answer. */
  silence(): void {
    this.#told = '';
    if (this.answering) this.#silencedAt ??= this.#said.trimStart().length;
  }

  finish(whole = ''): void {
    clearTimeout(this.#answerPause);
    if (!this.answering) return;
    const text = (whole || this.#said).trim();
    this.#compare(text);
    if (this.#isReply || this.#told === '') this.#setReplyDue(false);
    else this.#told = '';
    const heardChars = this.#silencedAt;
    this.#said = '';
    this.#silencedAt = undefined;
    this.answering = false;
    if (text && heardChars !== 0) {
      const unasked = !this.#asked;
      this.#asked = this.#replyDue !== undefined || this.#told !== '';
      this.events.said(text, {
        ...(heardChars !== undefined && heardChars < text.length && { heardChars }),
        ...(unasked && { unasked }),
      });
    }
    this.events.answerDone();
  }

  close(): void {
    this.flushHeard();
    this.finish();
  }

  /** The provider does not say what an answer is to: one with words of what the voice was told passes that on. */
  #compare(said: string): void {
    const told = this.#isReply ? keywordsOf(this.#told) : [];
    if (!keywordsOf(said).some((word) => told.includes(word))) return;
    this.#isReply = false;
    this.events.answerStarted();
  }

  #setReplyDue(due: boolean): void {
    clearTimeout(this.#replyDue);
    this.#replyDue = due ? setTimeout(() => this.#setReplyDue(false), replyMs).unref() : undefined;
  }

  #setPersonSpeaks(speaks: boolean): void {
    if (speaks === this.#personSpeaks) return;
    this.#personSpeaks = speaks;
    if (speaks) this.events.speechStarted();
    else this.events.speechStopped();
  }
}
