import { clamp } from '../../../common/clamp.ts';
import { msPerSpokenChar } from '../../../common/sound/speech-ms.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { VoiceEvents } from './voice-engine.ts';

const bytesPerMs = 48;
const beatMs = secondMs;
// The sound's way to the device, and what the device keeps ready.
const lagMs = 150;

interface Answer {
  /** It surely answers the person, and says nothing that the voice was told. */
  isReply: boolean;
  text: string;
  ms: number;
  /** Where it begins in what is spoken without a stop. */
  from: number;
  made: boolean;
  /** Somebody spoke over it after so much. */
  heardMs?: number;
  /** That was before all its sound had come, and the rest may never come. */
  brokenOff?: true;
}

/** A provider makes an answer faster than it is spoken. This tells of it as it is heard, and holds back what nobody hears. */
export class SpokenAnswers {
  /** Those with sound that has not been heard to its end, the current one first. */
  #answers: Answer[] = [];
  #making?: Answer;
  #speech?: { startedAt: number; ms: number; beat: NodeJS.Timeout };
  #end?: NodeJS.Timeout;

  constructor(
    private readonly clock: Clock,
    private readonly events: Pick<VoiceEvents, 'answerStarted' | 'answerDelta' | 'answerDone' | 'said'>,
    /** The voice, for the device that plays it. */
    private readonly play: (pcm: Uint8Array) => void,
  ) {}

  begin(isReply = false): void {
    this.#making = { isReply, text: '', ms: 0, from: 0, made: false };
  }

  sound(pcm: Uint8Array): void {
    const answer = this.#making;
    if (!answer) return;
    const ms = pcm.length / bytesPerMs;
    if (answer.heardMs === undefined) this.#speak(answer, ms);
    answer.ms += ms;
    // Whoever heard of its beginning may have cut it.
    if (answer.heardMs === undefined) this.play(pcm);
  }

  words(text: string): void {
    if (!this.#making) return;
    this.#making.text = `${this.#making.text} ${text}`.trim();
    if (this.#making === this.#answers[0]) this.#alive();
  }

  made(): void {
    const answer = this.#making;
    this.#making = undefined;
    if (!answer) return;
    answer.made = true;
    if (answer.heardMs === undefined) this.#awaitEnd();
    else this.#tell(answer);
  }

  /** Gives how much of the last answer was heard. Without `heardMs` the clock tells. */
  cut(heardMs?: number): number | undefined {
    const last = this.#answers.at(-1);
    if (this.#making) this.#making.heardMs ??= 0;
    if (!this.#speech || !last) return heardMs;
    const heard = heardMs ?? this.clock.now() - this.#speech.startedAt - lagMs;
    for (const answer of this.#answers.splice(0)) {
      answer.heardMs = clamp(heard - answer.from, 0, answer.ms);
      if (answer.made) this.#tell(answer);
      else answer.brokenOff = true;
    }
    this.#fallSilent();
    return last.heardMs;
  }

  /** The voice has ended. */
  close(): void {
    this.cut();
    this.made();
  }

  #speak(answer: Answer, ms: number): void {
    const now = this.clock.now();
    const isFirst = !this.#speech;
    this.#speech ??= {
      startedAt: now,
      ms: 0,
      beat: setInterval(() => this.#alive(), beatMs).unref(),
    };
    const speech = this.#speech;
    // Sound that comes late has left a gap.
    speech.startedAt = Math.max(speech.startedAt, now - speech.ms);
    if (answer.ms === 0) {
      answer.from = speech.ms;
      this.#answers.push(answer);
    }
    speech.ms += ms;
    if (isFirst) this.#start(answer);
  }

  /** The provider gives the words before they are spoken. */
  #alive(): void {
    const [current] = this.#answers;
    if (!this.#speech || !current?.text) {
      this.events.answerDelta();
      return;
    }
    const { text, from, ms, made } = current;
    const spokenMs = this.clock.now() - this.#speech.startedAt - from - lagMs;
    const wholeMs = made ? ms : Math.max(ms, text.length * msPerSpokenChar);
    const heardChars = wholeWords(text, (text.length * clamp(spokenMs, 0, wholeMs)) / wholeMs);
    this.events.answerDelta({ text, heardChars });
  }

  #awaitEnd(): void {
    clearTimeout(this.#end);
    const [current] = this.#answers;
    if (!current?.made || !this.#speech) return;
    const speechMs = current.from + current.ms + lagMs;
    this.#end = setTimeout(
      () => {
        this.#answers.shift();
        this.#tell(current);
        const [next] = this.#answers;
        if (!next) return this.#fallSilent();
        // Another agent may have given it.
        this.#start(next);
        this.#awaitEnd();
      },
      clamp(this.#speech.startedAt + speechMs - this.clock.now(), 0, speechMs),
    ).unref();
  }

  #start({ isReply }: Answer): void {
    this.events.answerStarted(isReply ? { isReply } : undefined);
  }

  #fallSilent(): void {
    clearTimeout(this.#end);
    clearInterval(this.#speech?.beat);
    this.#speech = undefined;
    this.events.answerDone();
  }

  #tell({ text, ms, heardMs = ms, brokenOff }: Answer): void {
    if (!text || heardMs === 0) return;
    const isCutShort = brokenOff && heardMs >= ms;
    const wholeMs = isCutShort ? Math.max(ms, text.length * msPerSpokenChar) : ms;
    const heardChars = wholeWords(text, (text.length * heardMs) / wholeMs);
    this.events.said(text, heardChars < text.length ? { heardChars } : {});
  }
}

/** What a provider tells of the answers that it makes. */
export type MadeAnswers = Pick<SpokenAnswers, 'begin' | 'sound' | 'words' | 'made' | 'cut' | 'close'>;

/** Up to the end of the word that was being spoken. */
export function wholeWords(text: string, chars: number): number {
  const end = text.indexOf(' ', Math.floor(chars));
  return end < 0 ? text.length : end;
}
