export interface RankedHit {
  key: string;
  score: number;
  /** No word of the query found it. */
  byMeaning?: boolean;
}

/**
 * Adds word score and meaning score, and scales the best hit to 1. A word hit whose vector is not made yet gets the
 * mean of the other word hits, so that waiting costs it no place.
 */
export function blendHits(words: readonly RankedHit[], meanings: readonly RankedHit[], limit: number): RankedHit[] {
  const most = Math.max(1, limit);
  const wordScores = new Map(words.toReversed().map(({ key, score }) => [key, score]));
  const meaningOfWords = new Map<string, number>();
  const best: RankedHit[] = [];
  for (const { key, score } of meanings) {
    if (wordScores.has(key)) meaningOfWords.set(key, score);
    else if (score >= (best[most - 1]?.score ?? -Infinity)) keep(best, { key, score, byMeaning: true }, most);
  }
  const mean = [...meaningOfWords.values()].reduce((sum, score) => sum + score, 0) / (meaningOfWords.size || 1);
  for (const [key, score] of wordScores) keep(best, { key, score: score + (meaningOfWords.get(key) ?? mean) }, most);

  const top = best[0]?.score ?? 0;
  return best.map((hit) => ({ ...hit, score: top > 0 ? roundScore(Math.max(0, hit.score / top)) : 0 }));
}

export function roundScore(score: number): number {
  return Math.round(score * 1000) / 1000;
}

/** Keeps `best` in order and at most `most` long; sorting all candidates would cost more than scoring them. */
function keep(best: RankedHit[], hit: RankedHit, most: number): void {
  const before = best.findLastIndex(({ key, score }) => score > hit.score || (score === hit.score && key < hit.key));
  best.splice(before + 1, 0, hit);
  if (best.length > most) best.pop();
}
