import { attempt } from '../../../../common/attempt.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Services } from '../../../services.ts';
import type { RankedHit } from '../../vectors/blend-hits.ts';
import { meaningDoc, noteDocText } from '../../vectors/meaning-doc.ts';
import type { KnowledgeEntry } from './knowledge-entry.ts';

export interface CatalogHit {
  entry: KnowledgeEntry;
  score: number;
  by: 'words' | 'meaning';
}

const fewestWordHitsToBlend = 30;

/** The skills and home-project files that fit a query, best first. */
export async function searchCatalog(
  services: Services,
  agent: Pick<Agent, 'id'>,
  query: string,
  limit = 8,
): Promise<CatalogHit[]> {
  const { catalog } = services.knowledgeFinder;
  void catalog.syncDescriptions(agent.id);
  const entries = visibleEntries(services, agent.id, catalog.entries(agent.id));
  const byKey = new Map(entries.map((entry) => [entry.key, entry]));
  const hitsOf = (ranked: RankedHit[]) =>
    ranked.slice(0, limit).flatMap(({ key, score, byMeaning }): CatalogHit[] => {
      const entry = byKey.get(key);
      return entry ? [{ entry, score, by: byMeaning ? 'meaning' : 'words' }] : [];
    });

  const { vectors } = services;
  const byMeaning = vectors.available();
  const words = catalog
    .indexOf(entries)
    .search(query, byMeaning ? Math.max(limit, fewestWordHitsToBlend) : limit)
    .map(({ id, score }) => ({ key: id, score }));
  if (!byMeaning) return hitsOf(words);
  const docs = entries.map(({ key, title, description, body }) =>
    meaningDoc(key, key, noteDocText(title, description, body)),
  );
  const ranked = await vectors.rank({ query, limit, words, docs }).catch(() => undefined);
  return hitsOf(ranked?.hits ?? words);
}

/** Of a skill's name, only the copy that the agent sees. Two copies may share a key, so the others are never indexed. */
function visibleEntries(services: Services, agentId: string, entries: KnowledgeEntry[]): KnowledgeEntry[] {
  const seen = attempt(() => services.skills.visible(agentId));
  return entries.filter(({ skill }) => !skill || seen?.get(skill.name)?.path === skill.path);
}
