import type { Message } from '../../../common/records/message.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { msPerChar, wholeWords } from './spoken-answers.ts';
import type { VoiceEvents } from './voice-engine.ts';

const beatMs = secondMs;
// By then a device that can read aloud has begun with the next line.
const unreadMs = 10 * secondMs;
/** No voice takes so many times as long as others. The device that was reading is gone, as with a page that is reloaded. */
const slowest = 2;

interface ReadAloudNeeds {
  line(id: string): Message | undefined;
  wasHeard(line: Message, heardChars?: number): void;
  /** No device has read it out. */
  unheard(line: Message): void;
}

/** Which lines of a call a device has read out. Nobody else can tell what the person has heard. */
export class ReadAloud {
  /** Answers that are still to be read. */
  readonly #awaited = new Set<string>();
  #reading?: { id: string; ms: number; beat: NodeJS.Timeout };
  #unread?: NodeJS.Timeout;

  constructor(
    private readonly events: Pick<VoiceEvents, 'answerStarted' | 'answerDelta' | 'answerDone' | 'said'>,
    private readonly needs: ReadAloudNeeds,
  ) {}

  /** The answer is whole. */
  await(id: string): void {
    this.#awaited.add(id);
    this.#watch();
  }

  begin(id: string): void {
    if (this.#reading?.id === id) return;
    this.#fallSilent();
    this.#reading = { id, ms: 0, beat: setInterval(() => this.#alive(beatMs), beatMs).unref() };
    // It comes late, but it is heard.
    if (this.#isUnheard(id)) this.#awaited.add(id);
    this.#watch();
    this.events.answerStarted({ by: this.needs.line(id)?.authorId });
    this.#alive(0);
  }

  end(id: string, heardChars?: number): void {
    const isRead = this.#reading?.id === id;
    // Of one that is still being written, the rest will be read later.
    const isWhole = heardChars !== undefined || this.#awaited.has(id) || this.#isUnheard(id);
    if (isWhole) this.#heard(id, heardChars);
    if (isRead) this.#fallSilent();
    this.#watch();
  }

  /** The call is over: what has not begun is never heard. */
  close(): void {
    clearTimeout(this.#unread);
    const reading = this.#reading?.id;
    if (reading && this.#awaited.has(reading)) this.#heard(reading);
    this.#fallSilent();
    this.#giveUp();
  }

  /** The device tells at its end how much of a line was heard. Until then it can only be guessed. */
  #alive(ms: number): void {
    if (!this.#reading) return;
    this.#reading.ms += ms;
    const text = this.needs.line(this.#reading.id)?.body.trim() ?? '';
    this.events.answerDelta({ text, heardChars: wholeWords(text, this.#reading.ms / msPerChar) });
    if (this.#reading.ms < slowest * text.length * msPerChar + unreadMs) return;
    this.#fallSilent();
    this.#watch();
  }

  #isUnheard(id: string): boolean {
    return this.needs.line(id)?.meta.call?.unheard === true;
  }

  #giveUp(): void {
    for (const id of this.#awaited) {
      const line = this.needs.line(id);
      if (!line) continue;
      this.needs.unheard(line);
      this.events.said(line.body.trim(), { by: line.authorId, unheard: true });
    }
    this.#awaited.clear();
  }

  #heard(id: string, heardChars?: number): void {
    this.#awaited.delete(id);
    const line = this.needs.line(id);
    if (!line) return;
    const text = line.body.trim();
    const chars = heardChars && wholeWords(text, heardChars);
    this.needs.wasHeard(line, chars);
    // What an agent wrote by itself is known already.
    const { voice, spoken, unheard } = line.meta.call ?? {};
    if (!voice || (spoken && !unheard) || chars === 0) return;
    this.events.said(text, { by: line.authorId, ...(chars !== undefined && { heardChars: chars }) });
  }

  #watch(): void {
    clearTimeout(this.#unread);
    if (this.#reading || this.#awaited.size === 0) return;
    this.#unread = setTimeout(() => this.#giveUp(), unreadMs).unref();
  }

  #fallSilent(): void {
    if (!this.#reading) return;
    clearInterval(this.#reading.beat);
    this.#reading = undefined;
    this.events.answerDone();
  }
}
