import { soundAlike } from './spoken-words.ts';

// Points for and against each way that a heard word may stand to the script.
const costs = {
  /** It is not in the script: a filler, a remark, a word cut in two. */
  extra: 0.4,
  /** The script's next word, heard as another one. */
  misheard: 0.65,
  /** A word of the script that was left out. */
  omitted: 0.5,
  /** The speaker leaves a line out, begins a sentence again, or goes elsewhere: far places need more words. */
  leap: 2,
  farLeap: 4.5,
} as const;
const mostOmitted = 3;
/** So many words from the present place, a leap costs the most. */
const farWords = 36;

/**
 * Knows where in a script somebody speaks. It weighs all places at once: each heard word speaks for some and against the
 * others, so a single word never moves it far.
 */
export class ScriptFollower {
  readonly #weights: number[];
  /** For each word of the script, how well it fits that it was spoken last. The first entry stands for none of them. */
  #scores: Float64Array;
  #best = 0;
  #heard: readonly string[] = [];

  constructor(readonly script: readonly string[]) {
    this.#weights = wordWeights(script);
    this.#scores = freshScores(script.length);
  }

  /** Takes all that was heard so far, and gives the index of the script's word that was spoken last. */
  follow(heard: readonly string[]): number | undefined {
    const known = this.#heard.length;
    if (heard.length < known || heard[known - 1] !== this.#heard[known - 1]) this.#startAfresh();
    for (const word of heard.slice(this.#heard.length)) this.#hear(word);
    this.#heard = heard;
    return this.#best > 0 ? this.#best - 1 : undefined;
  }

  #startAfresh(): void {
    this.#scores = freshScores(this.script.length);
    this.#best = 0;
    this.#heard = [];
  }

  #hear(word: string): void {
    const before = this.#scores;
    const top = before[this.#best] ?? 0;
    const next = before.map((score) => score - top - costs.extra);
    const place = this.#best;
    const scoreAt = (at: number) => (before[at] ?? Number.NEGATIVE_INFINITY) - top;
    for (let at = 1; at < next.length; at++) {
      let score = scoreAt(at - 1) - costs.misheard;
      if (soundAlike(word, this.script[at - 1] ?? '')) {
        let way = -leapCost(at - place);
        for (let omitted = 0; omitted <= mostOmitted; omitted++)
          way = Math.max(way, scoreAt(at - 1 - omitted) - omitted * costs.omitted);
        score = Math.max(score, way + (this.#weights[at - 1] ?? 0));
      }
      if (score > (next[at] ?? 0)) next[at] = score;
    }
    this.#scores = next;
    // Among equals the present place stays.
    for (let at = 0; at < next.length; at++) if ((next[at] ?? 0) > (next[this.#best] ?? 0)) this.#best = at;
  }
}

function freshScores(words: number): Float64Array {
  return new Float64Array(words + 1).fill(Number.NEGATIVE_INFINITY).fill(0, 0, 1);
}

function leapCost(distance: number): number {
  const share = Math.min(1, Math.abs(distance) / farWords);
  // The tiny rest prefers the nearer of two far places.
  return costs.leap + share * (costs.farLeap - costs.leap) + Math.abs(distance) * 1e-6;
}

/** Short words and those that a script repeats say little about a place in it. */
function wordWeights(script: readonly string[]): number[] {
  const counts = new Map<string, number>();
  for (const word of script) counts.set(word, (counts.get(word) ?? 0) + 1);
  return script.map((word) => Math.max(0.3, (word.length > 3 ? 1 : 0.6) / Math.sqrt(counts.get(word) ?? 1)));
}
