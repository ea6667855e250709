import { dropUndefined } from '../../../../common/columns.ts';
import type { Sent } from '../../../../common/methods/methods.ts';
import type { NothingElse } from '../../../../common/nothing-else.ts';
import type { SpokenAudio } from '../../../../common/records/hearing.ts';
import { settingPatterns } from '../../../../common/settings/patterns.ts';
import { pcm16ToFloat } from '../../../../common/sound/pcm.ts';
import { textLanguage } from '../../../../common/text/text-language.ts';
import { type Clock, systemClock } from '../../../../common/time/clock.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { bytesOfBase64 } from '../../data/files/base64.ts';
import type { SpeechEngine, SpokenLine, UsualReading } from './speech-queue.ts';
import type { VoiceOutlet } from './voice-outlet.ts';

const trustMs = 5 * minuteMs;
const mostAhead = 2;

/** Speaks without the PC. */
export interface FallbackVoice extends SpeechEngine {
  canSpeak(): boolean;
  /** `onEnd` hears whether the line was spoken. */
  play(line: SpokenLine, onEnd: (spoken?: boolean) => void, onSound: (sounds: boolean) => void): void;
  /** Runs when voices came or went. */
  onVoices(listener: () => void): () => void;
}

interface PlayerParts {
  /** The PC's voice may be asked. */
  active(): boolean;
  speak(request: Sent<'voice.speak'>): Promise<SpokenAudio>;
  /** Unlocks the page's sound, and never fails. */
  prepare(): Promise<void>;
  /** Whether a line could be spoken here. */
  heard(spoken: boolean): void;
  play: VoiceOutlet['playSoon'];
  pause?(on: boolean): void;
  clock?: Clock;
}

/** One line on its way out. */
interface Line {
  words: SpokenLine;
  pieces: SpokenLine[];
  /** How many of them the PC was asked for. */
  asked: number;
  /** Characters of the pieces that are over. */
  spoken: number;
  end(): void;
  sound(sounds: boolean): void;
}

/** Speaks with the PC's voice. When that is missing, late or failing, the device's own voice speaks the rest. */
export class AudioPlayer implements SpeechEngine {
  #restsUntil = 0;
  #trustedUntil = 0;
  #line?: Line;
  /** Gives how many characters of what sounds now were spoken. */
  #stopSound = noSound;
  #speaksOtherwise = false;
  #nextLine?: () => void;
  readonly #ahead = new Map<string, Promise<SpokenAudio>>();
  readonly #clock: Clock;

  constructor(
    private readonly parts: PlayerParts,
    private readonly fallback: FallbackVoice,
    private readonly limits = { lateMs: 1500, restMs: minuteMs },
  ) {
    this.#clock = parts.clock ?? systemClock;
  }

  play(given: SpokenLine, onEnd: () => void, onSound: (sounds: boolean) => void): void {
    const words = inItsLanguage(given);
    const line: Line = {
      words,
      pieces: piecesOf(words),
      asked: 0,
      spoken: 0,
      end: () => {
        if (this.#line !== line) return;
        this.#line = undefined;
        onEnd();
      },
      sound: (sounds) => this.#line === line && onSound(sounds),
    };
    this.#line = line;
    this.#speaksOtherwise = false;
    if (line.pieces.length > 0 && this.#usable()) {
      void this.parts.prepare();
      line.sound(false);
      void this.#speakLine(line);
    } else this.#speakOtherwise(line, words.text);
  }

  stop(): number {
    const { spoken = 0 } = this.#line ?? {};
    this.#ahead.clear();
    this.#nextLine = undefined;
    this.#line = undefined;
    const now = this.#stopSound();
    this.#stopSound = noSound;
    return spoken + now;
  }

  pause(on: boolean): void {
    this.parts.pause?.(on);
    this.fallback.pause?.(on);
  }

  pauses(): boolean {
    return !this.#speaksOtherwise || this.fallback.pauses?.() === true;
  }

  /** The browser knows only its own sound. */
  echoes(): boolean {
    return this.#speaksOtherwise;
  }

  ahead(line: SpokenLine): void {
    const [first] = piecesOf(inItsLanguage(line));
    if (!first || !this.#usable()) return;
    const request = requestFor(first);
    const fetch = () => this.#keepAhead(request);
    // The pieces of the line that is being spoken come first.
    if (this.#line && this.#line.asked < this.#line.pieces.length) this.#nextLine = fetch;
    else fetch();
  }

  warm(usual: UsualReading): void {
    if (this.#usable() && !this.#trusted()) this.parts.speak(requestFor({ ...usual, text: 'Ok.' })).catch(() => {});
  }

  async #speakLine(line: Line): Promise<void> {
    let coming = this.#ask(line);
    for (let at = 0; coming; at++) {
      const audio = await this.#inTime(coming);
      if (this.#line !== line) return;
      if (!audio) return this.#speakRest(line, at);
      coming = this.#ask(line);
      if (!audio.audio || !audio.sampleRate) continue;
      line.sound(true);
      const { length } = line.pieces[at]?.text ?? '';
      if (!(await this.#playPiece(line, audio, length))) return this.#speakRest(line, at);
      line.spoken += length + 1;
      line.sound(false);
    }
    line.end();
  }

  /** Asks for the line's next piece; nothing when it has no more. */
  #ask(line: Line): Promise<SpokenAudio> | undefined {
    const piece = line.pieces[line.asked];
    if (piece === undefined) return undefined;
    line.asked++;
    const request = requestFor(piece);
    const key = JSON.stringify(request);
    const coming = this.#ahead.get(key) ?? this.parts.speak(request);
    this.#ahead.delete(key);
    coming.catch(() => {});
    if (line.asked === line.pieces.length) {
      this.#nextLine?.();
      this.#nextLine = undefined;
    }
    return coming;
  }

  #keepAhead(request: Sent<'voice.speak'>): void {
    const key = JSON.stringify(request);
    if (this.#ahead.has(key)) return;
    const coming = this.parts.speak(request);
    this.#ahead.set(key, coming);
    coming.catch(() => this.#ahead.get(key) === coming && this.#ahead.delete(key));
    for (const oldest of [...this.#ahead.keys()].slice(0, -mostAhead)) this.#ahead.delete(oldest);
  }

  /** Nothing when the answer failed, or is so late that the fallback goes on. */
  async #inTime(coming: Promise<SpokenAudio>): Promise<SpokenAudio | undefined> {
    const waiting = this.#trusted() ? undefined : this.#waitForFallback();
    try {
      const audio = await Promise.race([coming, ...(waiting ? [waiting.late] : [])]);
      if (audio) this.#trustedUntil = this.#clock.now() + trustMs;
      return audio;
    } catch {
      this.#trustedUntil = 0;
      if (this.fallback.canSpeak()) this.#restsUntil = this.#clock.now() + this.limits.restMs;
      return undefined;
    } finally {
      waiting?.stop();
    }
  }

  #waitForFallback(): { late: Promise<undefined>; stop(): void } {
    let stopListening = () => {};
    let timer: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<undefined>((resolve) => {
      const look = () => this.fallback.canSpeak() && resolve(undefined);
      timer = setTimeout(() => {
        stopListening = this.fallback.onVoices(look);
        look();
      }, this.limits.lateMs);
    });
    const stop = () => {
      clearTimeout(timer);
      stopListening();
    };
    return { late, stop };
  }

  /** Says whether it could be played. It never ends when it is stopped. */
  #playPiece(line: Line, { audio, sampleRate }: SpokenAudio, length: number): Promise<boolean> {
    return new Promise((resolve) => {
      const end = () => {
        this.#stopSound = noSound;
        resolve(true);
      };
      const play = async () => {
        const stop = await this.parts.play(pcm16ToFloat(bytesOfBase64(audio)), sampleRate, end);
        if (this.#line !== line) {
          stop();
          return;
        }
        this.#stopSound = () => Math.round(stop() * length);
        this.parts.heard(true);
      };
      play().catch(() => resolve(false));
    });
  }

  #speakRest(line: Line, from: number): void {
    if (this.#line !== line) return;
    if (this.fallback.canSpeak()) line.sound(true);
    this.#speakOtherwise(
      line,
      line.pieces
        .slice(from)
        .map(({ text }) => text)
        .join(' '),
    );
  }

  #speakOtherwise(line: Line, text: string): void {
    const isBlank = !text.trim();
    const speaks = !isBlank && this.fallback.canSpeak();
    if (!isBlank) this.parts.heard(speaks);
    if (speaks) {
      this.#speaksOtherwise = true;
      this.#stopSound = () => this.fallback.stop();
      const end = (spoken = true) => {
        if (!spoken && this.#line === line) this.parts.heard(false);
        line.end();
      };
      this.fallback.play({ ...line.words, text }, end, line.sound);
    } else line.end();
  }

  #usable(): boolean {
    return this.#clock.now() >= this.#restsUntil && this.parts.active();
  }

  #trusted(): boolean {
    return this.#clock.now() < this.#trustedUntil;
  }
}

function noSound(): number {
  return 0;
}

function inItsLanguage(line: SpokenLine): SpokenLine {
  return { ...line, language: textLanguage(line.text, line.language) };
}

function piecesOf(line: SpokenLine): SpokenLine[] {
  return speechPieces(line.text).map((text) => ({ ...line, text }));
}

/** The PC knows no voice of this device's system. */
function requestFor({ text, voice, language, ...rest }: SpokenLine): Sent<'voice.speak'> {
  rest satisfies NothingElse;
  const isSpeaker = settingPatterns.speaker.test(voice ?? '');
  return dropUndefined<Sent<'voice.speak'>>({ text, voice: isSpeaker ? voice : undefined, language });
}

// A reply is spoken in pieces: the first is heard while the next is made.

const longestClause = 90;
const longestPiece = 400;
const earliestCut = 200;
/** A shorter piece does not stand alone. */
const shortestPiece = 24;

export function speechPieces(text: string): string[] {
  const sentences = text.split(/(?<=[.!?…])\s+|[\r\n]+/).map((sentence) => sentence.trim());
  const pieces: string[] = [];
  let carried = '';
  for (const sentence of sentences.filter(Boolean)) {
    carried = joined(carried, sentence);
    if (carried.length < shortestPiece) continue;
    pieces.push(...clauses(carried).flatMap(cutLong));
    carried = '';
  }
  return carried ? [...pieces, carried] : pieces;
}

function clauses(text: string): string[] {
  if (text.length <= longestClause) return [text];
  const pieces: string[] = [];
  let open = '';
  for (const clause of text.split(/(?<=[,;:])\s+/)) {
    const longer = joined(open, clause);
    if (open.length >= shortestPiece && longer.length > longestClause) {
      pieces.push(open);
      open = clause;
    } else open = longer;
  }
  const before = open.length < shortestPiece ? pieces.pop() : undefined;
  return [...pieces, joined(before ?? '', open)];
}

function cutLong(text: string): string[] {
  if (text.length <= longestPiece) return [text];
  const space = text.lastIndexOf(' ', longestPiece);
  const at = space > earliestCut ? space : longestPiece;
  return [text.slice(0, at).trim(), ...cutLong(text.slice(at).trim())];
}

function joined(first: string, second: string): string {
  return first ? `${first} ${second}` : second;
}
