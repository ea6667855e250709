import { attempt } from '../../../../common/attempt.ts';
import type { KnowledgeItem } from '../../../../common/records/knowledge.ts';
import { noteKinds } from '../../../../common/records/knowledge.ts';
import { asLines, dotted } from '../../../../common/text/wording.ts';
import { savedText } from '../../../../common/time/time-texts.ts';
import type { Services } from '../../../services.ts';
import { isNotePath, notePath } from '../../../storage/memory-paths.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { rowsSuperseding } from '../../knowledge/knowledge-rows.ts';
import { searchReferences } from '../../references.ts';
import type { KnowledgeHit } from '../../search/knowledge-query.ts';
import { isThoughtsPath } from '../../thoughts.ts';
import { type NoteFacts, noteFacts } from '../../words/note-facts.ts';
import type { FinderContext, Fit, KnowledgeCandidate } from '../candidate.ts';
import { openedFit } from '../candidate.ts';
import { mindReach } from '../mind-reach.ts';
import { noteReader, wholeNotes } from '../note-reader.ts';
import type { WholeText } from '../open-candidate.ts';
import type { QueryPlan } from '../query-plan.ts';
import { fitOf } from '../query-plan.ts';

const maxReferences = 5;
const hitsSearchedForTop = 100;
const maxCorrections = 10;

export async function findNotes(
  services: Services,
  { agent, runId, conversationId }: FinderContext,
  plan: QueryPlan,
): Promise<KnowledgeCandidate[]> {
  const reach = plan.folders ? { folders: plan.folders, root: false } : mindReach(services, agent.id);
  const mayFind = noteReader(services, { agentId: agent.id, runId });
  const accepts = (item: KnowledgeItem) =>
    mayFind(item) && !(item.scope === 'agent' && isThoughtsPath(notePath(item.id)));
  const search = (folders: readonly string[], limit: number) =>
    services.knowledge.search({ text: plan.query, folders, conversationId, kinds: noteKinds, limit, accepts });
  const [inReach, anywhere] = await Promise.all([
    search(reach.folders, plan.limit + 1),
    reach.root ? search([''], hitsSearchedForTop) : [],
  ]);
  const atTop = anywhere.filter(({ item }) => !item.id.includes(':'));
  const factsOf = noteFacts(services, { runId });
  return [...inReach, ...atTop].flatMap((hit) => hitCandidate(services, plan, hit, factsOf(hit.item)) ?? []);
}

export async function findReferences(
  services: Services,
  { agent, runId }: FinderContext,
  plan: QueryPlan,
): Promise<KnowledgeCandidate[]> {
  const { query: text, subjects } = plan;
  const accepts = noteReader(services, { agentId: agent.id, runId });
  const limit = Math.min(maxReferences, plan.limit + 1);
  const hits = await searchReferences(services.knowledge, { text, subjects, limit, accepts });
  const factsOf = noteFacts(services, { runId });
  return hits.flatMap((hit) => {
    const facts = factsOf(hit.item);
    const candidate = hitCandidate(services, plan, hit, facts);
    const route = dotted(['references', ...facts]);
    return candidate ? { ...candidate, kind: 'reference', route, origin: 'reference' } : [];
  });
}

/** A corrected item leads to its current version. */
export function openNote(services: Services, { agent, runId }: FinderContext, id: string): WholeText | undefined {
  const found = attempt(() => services.knowledge.get(id));
  let item = found;
  for (let step = 0; item?.expiredAt !== undefined && step < maxCorrections; step++) item = successorOf(services, item);
  const reader = { agentId: agent.id, runId };
  if (!item || item.expiredAt !== undefined || !noteReader(services, reader)(item)) return undefined;
  const note = wholeNotes(services, reader)(item);
  return (
    note && {
      candidate: noteCandidate(note, openedFit, note.facts),
      text: asLines([`${note.title} (${savedNow(services, note)})`, note.description, note.body]),
      changed: item === found ? undefined : `corrected since I found it – this is the current version note:${note.id}`,
    }
  );
}

/** An old version of a note names the note; a row is named by its successor. */
function successorOf({ db, knowledge }: Services, { id, supersedes }: KnowledgeItem): KnowledgeItem | undefined {
  return supersedes && isNotePath(supersedes) ? knowledge.get(supersedes) : rowsSuperseding(db, id).at(-1);
}

function hitCandidate(
  services: Services,
  plan: QueryPlan,
  { item, score, why }: KnowledgeHit,
  facts: NoteFacts,
): KnowledgeCandidate | undefined {
  const fit = fitOf(plan, asLines([item.title, item.description, item.body]), score, why.startsWith('similar meaning'));
  return fit && noteCandidate(item, { ...fit, reasons: [...fit.reasons, savedNow(services, item)] }, facts);
}

function noteCandidate(
  { id, title, description, scope, pinned, recordedAt }: KnowledgeItem,
  { score, words, reasons }: Fit,
  facts: NoteFacts,
): KnowledgeCandidate {
  const route = dotted(['memory', scope, pinned && 'pinned', ...facts]);
  const version = `r${recordedAt.toString(36)}`;
  return {
    id: `note:${id}`,
    kind: 'note',
    authority: 'hint',
    title,
    description,
    route,
    origin: route,
    version,
    score,
    words,
    why: dotted(reasons),
  };
}

function savedNow(services: Services, { recordedAt }: KnowledgeItem): string {
  return savedText(recordedAt, services.clock.now(), personZone(services));
}
