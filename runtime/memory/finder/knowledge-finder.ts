import { dropUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import { dotted } from '../../../common/text/wording.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { learnSecrets } from '../../org/agent-texts/secrets/match-secrets.ts';
import type { Services } from '../../services.ts';
import { authorities, type CandidateKind, type FinderContext, type KnowledgeCandidate } from './candidate.ts';
import { KnowledgeCatalog } from './catalog/knowledge-catalog.ts';
import { type OpenedPage, type OpenRequest, openCandidate } from './open-candidate.ts';
import { type FindRequest, planQuery } from './query-plan.ts';
import { findNotes, findReferences } from './sources/notes.ts';
import { findPublicSkills } from './sources/public-skills.ts';
import { findSecretEntries } from './sources/secret-catalog.ts';
import { findInCatalog } from './sources/skills-and-documents.ts';

const scoreStep = 0.05;

/** Answers which texts could help an agent with a job, and opens one of them page by page. */
export class KnowledgeFinder {
  readonly catalog: KnowledgeCatalog;

  constructor(private readonly services: Services) {
    this.catalog = new KnowledgeCatalog(services);
  }

  /**
   * Best first. Up to three skills of the public library follow beyond the limit. A source that fails gives nothing, and its
   * name goes into `unread`.
   */
  async find(context: FinderContext, request: FindRequest, unread: string[] = []): Promise<KnowledgeCandidate[]> {
    const { services } = this;
    const plan = planQuery(request);
    const asks = (...kinds: CandidateKind[]) => kinds.some((kind) => plan.kinds.includes(kind));
    const from = async (
      name: string,
      isAsked: boolean,
      source: () => KnowledgeCandidate[] | Promise<KnowledgeCandidate[]>,
    ) => {
      try {
        return isAsked ? await source() : [];
      } catch (error) {
        services.log.debug('a source of knowledge failed', { name, error: errorText(error) });
        unread.push(name);
        return [];
      }
    };
    const found = await Promise.all([
      from('notes', asks('note'), () => findNotes(services, context, plan)),
      from('references', asks('reference'), () => findReferences(services, context, plan)),
      from('skills and documents', asks('document', 'main-skill', 'product-skill'), () =>
        findInCatalog(services, context, plan),
      ),
      from('secrets', asks('secret'), async () => {
        // In a company with many secrets this takes as long as a search among the notes, so they take turns.
        await nextRound();
        learnSecrets(services);
        await nextRound();
        return findSecretEntries(services, { runId: context.runId }, plan);
      }),
    ]);
    const kept = mergeCandidates(found.flat().filter(({ kind }) => asks(kind))).slice(0, plan.limit);
    const strangers = await from('public skills', asks('public-skill'), () =>
      findPublicSkills(services, plan.query, kept),
    );
    return [...kept, ...strangers].map((candidate) => maskedCandidate(services, candidate));
  }

  open(context: FinderContext, request: OpenRequest): Promise<OpenedPage> {
    return openCandidate(this.services, context, request);
  }
}

/** A file that was written by hand may quote a secret, and whoever shows a candidate cuts its texts. */
function maskedCandidate({ secrets }: Services, candidate: KnowledgeCandidate): KnowledgeCandidate {
  const { title, description } = candidate;
  return dropUndefined({
    ...candidate,
    title: secrets.redact(title),
    description: description && secrets.redact(description),
  });
}

/**
 * Each id once, best first. Among those that fit about equally well, what the agent may rely on more comes first, and then
 * the note with most of the words: a child's name that stands in most notes has no weight in the scores.
 */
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
      (b.words ?? 0) - (a.words ?? 0) ||
      b.score - a.score ||
      compareText(a.id, b.id),
  );
}

function merged(first: KnowledgeCandidate, second: KnowledgeCandidate): KnowledgeCandidate {
  const [winner, loser] = second.score > first.score ? [second, first] : [first, second];
  return { ...winner, why: dotted([...new Set([winner, loser].flatMap(({ why }) => why.split(' · ')))]) };
}
