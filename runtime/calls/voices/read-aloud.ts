import type { Message } from '../../../common/records/message.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { wholeWords } from './spoken-answers.ts';
import type { VoiceEvents } from './voice-engine.ts';

const beatMs = secondMs;
// By then a device that can read aloud has begun with the next line.
const unreadMs = 10 * secondMs;

interface ReadAloudNeeds {
  line(id: string): Message | undefined;
  wasHeard(line: Message, heardChars?: number): void;
}

/** Which lines of a call a device has read out. Nobody else can tell what the person has heard. */
export class ReadAloud {
  /** Answers that are still to be read. */
  readonly #awaited = new Set<string>();
  #reading?: { id: string; beat: NodeJS.Timeout };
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
    this.#reading = { id, beat: setInterval(() => this.events.answerDelta(), beatMs).unref() };
    this.#watch();
    this.events.answerStarted({ by: this.needs.line(id)?.authorId });
  }

  end(id: string, heardChars?: number): void {
    const isRead = this.#reading?.id === id;
    // Of one that is still being written, the rest will be read later.
    const isWhole = heardChars !== undefined || this.#awaited.has(id);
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
    for (const id of this.#awaited) {
      const line = this.needs.line(id);
      if (line) this.needs.wasHeard(line);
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
    if (!line.meta.call?.voice || line.meta.call.spoken || chars === 0) return;
    const words = text.split(/\s+/).length;
    this.events.said(text, { words, by: line.authorId, ...(chars !== undefined && { heardChars: chars }) });
  }

  #watch(): void {
    clearTimeout(this.#unread);
    if (this.#reading || this.#awaited.size === 0) return;
    const giveUp = () => {
      for (const id of this.#awaited) this.#heard(id);
    };
    this.#unread = setTimeout(giveUp, unreadMs).unref();
  }

  #fallSilent(): void {
    if (!this.#reading) return;
    clearInterval(this.#reading.beat);
    this.#reading = undefined;
    this.events.answerDone();
  }
}
