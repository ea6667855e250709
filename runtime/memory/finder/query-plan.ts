import { clamp } from '../../../common/clamp.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { keyTerms } from '../../tasks/similar/key-terms.ts';
import { idLikeTokens } from '../../tasks/similar/match-query.ts';
import { keyTermCoverage, mentionsAnyId } from '../words/text-similarity.ts';
import type { CandidateKind, Fit } from './candidate.ts';
import { candidateKinds } from './candidate.ts';

export interface FindRequest {
  query: string;
  kinds?: readonly CandidateKind[];
  limit?: number;
  /** Of the memory; the agent's reach, unless given. */
  folders?: readonly string[];
  /** The people whose references are meant; everybody, unless given. */
  subjects?: string[];
}

export interface QueryPlan extends FindRequest {
  kinds: readonly CandidateKind[];
  limit: number;
  terms: string[];
  ids: string[];
}

export const maxCandidates = 20;
const leastScore = 0.25;
const leastScoreByMeaning = 0.6;
const exactIdBonus = 0.2;

export function planQuery({ kinds, limit = 8, ...request }: FindRequest): QueryPlan {
  return {
    ...request,
    kinds: kinds?.length ? kinds : candidateKinds,
    limit: clamp(limit, 1, maxCandidates),
    terms: keyTerms(request.query),
    ids: idLikeTokens(request.query),
  };
}

/** Puts a source's own score on the scale that all share. Nothing when the hit is too weak to show. */
export function fitOf({ terms, ids }: QueryPlan, text: string, base: number, byMeaning = false): Fit | undefined {
  const covering = Math.min(terms.length, 4);
  const covered = Math.round(keyTermCoverage(terms, text) * covering);
  const namesId = mentionsAnyId(ids, text);
  const score = roundedScore(Math.max(base, byMeaning ? leastScoreByMeaning : 0) + (namesId ? exactIdBonus : 0));
  const reasons = presentTexts([
    covered > 0 && `matches ${covered} of ${covering} words`,
    byMeaning && 'similar meaning',
    namesId && 'exact ID',
  ]);
  return score < leastScore ? undefined : { score, words: covered, reasons };
}

export function roundedScore(score: number): number {
  return Math.round(Math.min(1, score) * 1000) / 1000;
}
