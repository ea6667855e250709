import { errorText, OstrelError } from '../../../../common/errors.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { dotted } from '../../../../common/text/wording.ts';
import type { LibraryEntry } from '../../../prompts/library/library-entry.ts';
import { entryVersion } from '../../../prompts/library/library-entry.ts';
import { noteLibraryUse } from '../../../prompts/library/library-uses.ts';
import { keywords, wordHits } from '../../../prompts/library/library-words.ts';
import { searchLibrary, wordRarity } from '../../../prompts/library/search-library.ts';
import type { Services } from '../../../services.ts';
import type { FinderContext, Fit, KnowledgeCandidate } from '../candidate.ts';
import { openedFit } from '../candidate.ts';
import { libraryEntryPage } from '../library/entry-page.ts';
import { libraryOriginLine, strangersLine } from '../library/origin-line.ts';
import { halfOf, wantsPublicSkills } from '../library/wants-public-skills.ts';
import type { WholeText } from '../open-candidate.ts';
import { roundedScore } from '../query-plan.ts';

const maxPublicSkills = 3;
const leastStarsPerSkill = 50;

/** Searches only a catalogue that is on this PC already. `kept` are the company's own candidates. */
export function findPublicSkills(
  services: Services,
  query: string,
  kept: readonly KnowledgeCandidate[],
): KnowledgeCandidate[] {
  const { library, outside } = services;
  const words = keywords(query);
  if (words.length === 0 || !(library.loaded || library.catalogFileExists()) || !wantsPublicSkills(query, kept))
    return [];
  const { hits } = searchLibrary(services, query, { kind: 'skill', limit: 200, wide: true });
  const counts = library.store().repoCounts(hits.map(({ entry }) => entry.repo));
  const weights = wordRarity(services, words);
  const weightIn = (text: string) =>
    words.reduce((sum, word, index) => sum + wordHits([word], text) * (weights[index] ?? 0), 0);
  const isNamed = ({ name }: LibraryEntry) => wordHits(words, name) >= Math.min(2, words.length);
  const isTrusted = ({ votes, stars, ghStars, repo }: LibraryEntry) =>
    (votes >= 3 && stars / votes >= 3.5) ||
    ghStars / Math.sqrt(counts.get(repo) ?? 1) >= leastStarsPerSkill ||
    repo === outside.addresses.makerSkillsRepo;

  const ranked = hits
    .filter(({ entry, matched }) => (isNamed(entry) || matched >= halfOf(words.length)) && isTrusted(entry))
    .map(({ entry, score }) => {
      const fit = weightIn(`${entry.name} ${entry.description}`) + (isNamed(entry) ? weightIn(entry.name) : 0);
      return { entry, score, fit };
    })
    .sort((a, b) => b.fit - a.fit || b.score - a.score);
  return withoutCopies(ranked).map(({ entry, score }) => ({
    ...publicCandidate(entry, { score: roundedScore(score), reasons: ['public library'] }),
    origin: `public library · ${libraryOriginLine(entry, counts.get(entry.repo))}`,
  }));
}

export async function openPublicSkill(services: Services, { agent }: FinderContext, id: string): Promise<WholeText> {
  const { entry, text } = await libraryEntryPage(services, id).catch((error) => {
    throw new OstrelError('not_found', errorText(error));
  });
  noteLibraryUse(services, agent.id, entry.id);
  return { candidate: publicCandidate(entry, openedFit), text, above: () => undefined };
}

/** Popular skills are copied into many collections. */
function withoutCopies<Hit extends { entry: LibraryEntry }>(hits: readonly Hit[]): Hit[] {
  const spaced = (text: string, gap: string) =>
    text
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, gap)
      .trim();
  const [taken, seen]: [Hit[], Set<string>] = [[], new Set()];
  for (const hit of hits) {
    const description = firstChars(spaced(hit.entry.description, ' '), 160);
    const keys = presentTexts([`n:${spaced(hit.entry.name, '')}`, description && `d:${description}`]);
    if (keys.some((key) => seen.has(key))) continue;
    for (const key of keys) seen.add(key);
    if (taken.push(hit) === maxPublicSkills) break;
  }
  return taken;
}

function publicCandidate(entry: LibraryEntry, { score, reasons }: Fit): KnowledgeCandidate {
  return {
    id: `library:${entry.id}`,
    kind: 'public-skill',
    authority: 'document',
    title: strangersLine(entry.name),
    description: strangersLine(entry.description),
    route: entry.repo || 'public library',
    version: entryVersion(entry),
    score,
    why: dotted(reasons),
    origin: 'public library',
  };
}
