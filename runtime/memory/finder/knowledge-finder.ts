import { dropUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import type { CandidateKind, FinderContext, KnowledgeCandidate } from './candidate.ts';
import { KnowledgeCatalog } from './catalog/knowledge-catalog.ts';
import { mergeCandidates } from './merge-candidates.ts';
import type { OpenedPage, OpenRequest } from './open-candidate.ts';
import { openCandidate } from './open-candidate.ts';
import type { FindRequest } from './query-plan.ts';
import { planQuery } from './query-plan.ts';
import { findNotes, findReferences } from './sources/notes.ts';
import { findPublicSkills } from './sources/public-skills.ts';
import { findSecretEntries } from './sources/secret-catalog.ts';
import { findInCatalog } from './sources/skills-and-documents.ts';

/** Answers which texts could help an agent with a job, and opens one of them page by page. */
export class KnowledgeFinder {
  readonly catalog: KnowledgeCatalog;

  constructor(private readonly services: Services) {
    this.catalog = new KnowledgeCatalog(services);
  }

  /** Best first. Up to three skills of the public library follow beyond the limit. A source that fails gives nothing. */
  async find(context: FinderContext, request: FindRequest): Promise<KnowledgeCandidate[]> {
    const { services } = this;
    const plan = planQuery(request);
    const asks = (...kinds: CandidateKind[]) => kinds.some((kind) => plan.kinds.includes(kind));
    const from = async (isAsked: boolean, source: () => KnowledgeCandidate[] | Promise<KnowledgeCandidate[]>) => {
      try {
        return isAsked ? await source() : [];
      } catch (error) {
        services.log.debug('a source of knowledge failed', { error: errorText(error) });
        return [];
      }
    };
    const found = await Promise.all([
      from(asks('note'), () => findNotes(services, context, plan)),
      from(asks('reference'), () => findReferences(services, plan)),
      from(asks('document', 'main-skill', 'product-skill'), () => findInCatalog(services, context, plan)),
      from(asks('secret'), () => findSecretEntries(services, plan)),
    ]);
    const kept = mergeCandidates(found.flat().filter(({ kind }) => asks(kind))).slice(0, plan.limit);
    const strangers = await from(asks('public-skill'), () => findPublicSkills(services, plan.query, kept));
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
