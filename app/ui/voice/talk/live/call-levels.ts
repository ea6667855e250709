import { clamp } from '../../../../../common/clamp.ts';

/** From here on, a level is speech and no noise. */
export const speechFrom = 0.18;
const fallPerMs = 2.4 / 1000;
const piecesKept = 400;

interface Piece {
  from: number;
  to: number;
  level: number;
}

/** A level that falls slowly after each peak. All times are those of `performance.now`. */
class PeakLevel {
  #level = 0;
  #at = 0;

  push(level: number, at = performance.now()): void {
    this.#level = Math.max(level, this.read(at));
    this.#at = at;
  }

  read(at = performance.now()): number {
    return Math.max(0, this.#level - (at - this.#at) * fallPerMs);
  }

  clear(): void {
    this.#level = 0;
  }
}

/** How loud is what will be heard: an answer comes faster than it is played. */
class LevelsAhead {
  #pieces: Piece[] = [];

  queue(level: number, from: number, ms: number): void {
    this.#pieces = [...this.#pieces, { level, from, to: from + ms }].slice(-piecesKept);
  }

  read(at = performance.now()): number {
    this.#pieces = this.#pieces.filter(({ to }) => to > at);
    return this.#pieces.find(({ from }) => from <= at)?.level ?? 0;
  }

  /** Speech is heard now, or will be. */
  playing(at = performance.now()): boolean {
    return this.#pieces.some(({ to, level }) => to > at && level >= speechFrom);
  }

  clear(): void {
    this.#pieces = [];
  }
}

/** What the microphone of a live voice hears. */
export const micLevelMeter = new PeakLevel();
/** What a live voice says. */
export const voiceOutputLevels = new LevelsAhead();

export function clearLevels(): void {
  micLevelMeter.clear();
  voiceOutputLevels.clear();
}

export function whoSpeaks(person: number, agent: number): 'agent' | 'person' | undefined {
  if (agent >= speechFrom && agent >= person) return 'agent';
  return person >= speechFrom ? 'person' : undefined;
}

/** How far the ring around a face stands out. */
export function speakingScale(level: number): number {
  return 1 + 0.18 * clamp(level, 0, 1);
}
