import { basename } from 'node:path';
import type { OpenedSkill } from '../../../../common/records/skill.ts';
import { skillFileName } from '../../../../common/records/skill.ts';
import { dotted } from '../../../../common/text/wording.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import type { Services } from '../../../services.ts';
import type { FinderContext, Fit, KnowledgeCandidate } from '../candidate.ts';
import { openedFit, shortVersion } from '../candidate.ts';
import { homeProjectNote } from '../catalog/catalog-lines.ts';
import type { KnowledgeEntry } from '../catalog/knowledge-entry.ts';
import { projectEntries, readEntryFile } from '../catalog/knowledge-entry.ts';
import { searchCatalog } from '../catalog/search-catalog.ts';
import type { WholeText } from '../open-candidate.ts';
import type { QueryPlan } from '../query-plan.ts';
import { fitOf, roundedScore } from '../query-plan.ts';

const mainSkillBonus = 0.05;

export async function findInCatalog(
  services: Services,
  context: FinderContext,
  plan: QueryPlan,
): Promise<KnowledgeCandidate[]> {
  const hits = await searchCatalog(services, context.agent, plan.query, 2 * (plan.limit + 1));
  return hits.flatMap(({ entry, score, by }) => {
    const fit = fitOf(plan, `${entry.title}\n${entry.description}`, score, by === 'meaning');
    if (!fit) return [];
    if (entry.kind === 'project') return documentCandidate(entry, fit);
    const skill = services.skills.get(entry.title, context.agent.id);
    return skill ? { ...skillCandidate(services, context, skill, fit), description: entry.description } : [];
  });
}

export function openSkill(services: Services, context: FinderContext, name: string): WholeText | undefined {
  const skill = services.skills.get(name, context.agent.id);
  if (!skill) return undefined;
  return {
    candidate: { ...skillCandidate(services, context, skill, openedFit), why: 'opened' },
    text: skill.body,
    above: (page) => (page === 1 ? `(folder: ${skill.info.path})` : undefined),
  };
}

export function openProjectFile(services: Services, { agent }: FinderContext, key: string): WholeText | undefined {
  const entry = projectEntries(services, agent.id).find((each) => each.key === key);
  if (!entry) return undefined;
  // The list of a project's files is minutes old; the version is that of the text which is shown.
  const file = readEntryFile(entry);
  return {
    candidate: documentCandidate({ ...entry, sha: file?.sha ?? entry.sha }, openedFit),
    text: file?.body ?? entry.description,
    above: () => homeProjectNote,
  };
}

function skillCandidate(
  { modes }: Services,
  { agent, mode }: FinderContext,
  { info, body }: OpenedSkill,
  fit: Fit,
): KnowledgeCandidate {
  const { name, source, description } = info;
  const ofAgent = source === 'agent';
  const isMain =
    (ofAgent && info.ownerAgentId === agent.id) ||
    agent.skills.includes(name) ||
    modes.list().some(({ key, skills }) => key === mode && skills.includes(name));
  return {
    id: `skill:${name}`,
    kind: isMain ? 'main-skill' : 'product-skill',
    authority: 'skill',
    title: name,
    description,
    route: `skills/${basename(info.path)}/${skillFileName}`,
    version: shortVersion(sha256Hex(body)),
    score: roundedScore(fit.score + (isMain ? mainSkillBonus : 0)),
    why: dotted([...fit.reasons, isMain && (ofAgent ? 'my own skill' : 'named for me')]) || 'skill',
    origin: { builtin: 'built-in', agent: isMain ? 'my own' : 'agent skill', user: 'skill library' }[source],
  };
}

function documentCandidate(
  { key, title, description, sha }: KnowledgeEntry,
  { score, reasons }: Fit,
): KnowledgeCandidate {
  return {
    id: `cat:${key}`,
    kind: 'document',
    authority: 'document',
    title,
    description,
    route: title,
    version: shortVersion(sha),
    score,
    why: dotted(reasons),
    origin: 'home project',
  };
}
