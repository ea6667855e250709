import { compareText } from '../../../common/text/compare-text.ts';
import { dotted } from '../../org/agent-texts/wording.ts';
import type { KnowledgeCandidate } from './candidate.ts';
import { authorities } from './candidate.ts';

const scoreStep = 0.05;

/** Each id once, best first. Among those that fit about equally well, what the agent may rely on more comes first. */
export function mergeCandidates(found: readonly KnowledgeCandidate[]): KnowledgeCandidate[] {
  const byId = new Map<string, KnowledgeCandidate>();
  for (const candidate of found) {
    const met = byId.get(candidate.id);
    byId.set(candidate.id, met ? merged(met, candidate) : candidate);
  }
  const stepOf = ({ score }: KnowledgeCandidate) => Math.round(score / scoreStep);
  return [...byId.values()].sort(
    (a, b) =>
      stepOf(b) - stepOf(a) ||
      authorities.indexOf(a.authority) - authorities.indexOf(b.authority) ||
      b.score - a.score ||
      compareText(a.id, b.id),
  );
}

function merged(first: KnowledgeCandidate, second: KnowledgeCandidate): KnowledgeCandidate {
  const [winner, loser] = second.score > first.score ? [second, first] : [first, second];
  return { ...winner, why: dotted([...new Set([winner, loser].flatMap(({ why }) => why.split(' · ')))]) };
}
