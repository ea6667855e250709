import type { SkillInfo } from '../../../../common/records/skill.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { parseFrontMatter } from '../../../../common/text/front-matter.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { readTextCapped } from '../../../../machine/files/read-text-capped.ts';
import { pathWithin } from '../../../../machine/files/real-path.ts';
import { storedDescription } from '../../../prompts/home/describe-text.ts';
import { skillFileIn } from '../../../prompts/skills/skill-file.ts';
import { stripInvisible } from '../../../prompts/skills/strip-invisible.ts';
import { summarizeMarkdown } from '../../../prompts/skills/summarize-markdown.ts';
import type { Services } from '../../../services.ts';
import { readsUnasked } from '../note-reader.ts';

/** A skill, or a file of an agent's home project. */
export interface KnowledgeEntry {
  key: string;
  kind: 'skill' | 'project';
  title: string;
  description: string;
  /** The description is the author's own. */
  given: boolean;
  origin: 'own' | 'project';
  /** Whose it is. Without one it is for the whole company. */
  agentId?: string;
  always: boolean;
  /** Of the file. */
  path: string;
  size: number;
  sha: string;
  /** Only a short one is kept. */
  body?: string;
  skill?: SkillInfo;
  /** A description may be written into the file. */
  writable?: boolean;
}

const maxKeptChars = 1800;
const maxFileBytes = mebibyte;

/** Nothing when its file cannot be read. */
export function skillEntry(services: Services, skill: SkillInfo): KnowledgeEntry | undefined {
  const { name, source, ownerAgentId = source } = skill;
  const path = skillFileIn(skill.path);
  const file = readEntryFile({ path, kind: 'skill' });
  if (!file) return undefined;
  return {
    key: `catalog/skill/${ownerAgentId}/${name}`,
    kind: 'skill',
    origin: 'own',
    title: name,
    always: skill.always === true,
    agentId: skill.ownerAgentId,
    path,
    skill,
    writable: source === 'agent' || (source === 'user' && pathWithin(services.paths.workspace, skill.path)),
    ...describedBody(services, skill.description, file.body, file.sha),
  };
}

/** The instruction files and then the skills of the agent's home project, as far as the agent may read them. */
export function projectEntries(services: Services, agentId: string): KnowledgeEntry[] {
  const { homes } = services.agentCore;
  const home = homes.usable(agentId);
  if (!home || !readsUnasked(services, { agentId, runId: undefined }, home)) return [];
  const place = (route: string, path: string) =>
    ({ key: `${projectPrefix(home)}/${route}`, kind: 'project', origin: 'project', agentId, path }) as const;
  const instructions = homes.instructionsIn(home).map(({ route, file, always, description, text, sha256 }) => ({
    ...place(route, file),
    title: route,
    always,
    ...describedBody(services, description, text, sha256),
  }));
  const skills = homes.skillsIn(home).skills.map(({ route, name, file, description, fallback, size, sha256 }) => ({
    ...place(route || name, file),
    title: name,
    always: false,
    description: storedDescription(services, sha256) ?? description,
    given: !fallback,
    size,
    sha: sha256,
  }));
  // A file may have become a link since the project was read.
  return [...instructions, ...skills].filter(({ path }) => pathWithin(home, path));
}

export function projectPrefix(home: string): string {
  return `catalog/project/${sha256Hex(home.toLowerCase()).slice(0, 10)}`;
}

/** The file as it is now, without its front matter. */
export function readEntryFile({
  path,
  kind,
}: Pick<KnowledgeEntry, 'path' | 'kind'>): { body: string; sha: string } | undefined {
  const file = readTextCapped(path, maxFileBytes);
  if (typeof file === 'string') return undefined;
  const text = kind === 'project' ? stripInvisible(file.text).text : file.text;
  return { body: parseFrontMatter(text).body, sha: sha256Hex(file.text) };
}

export function entryText(entry: KnowledgeEntry): string {
  return entry.body ?? readEntryFile(entry)?.body ?? '';
}

/** A description that only repeats the body's summary was not given by the author. */
function describedBody(services: Services, authors: string, body: string, sha: string) {
  const summary = summarizeMarkdown(body);
  const given = authors !== '' && authors !== summary;
  const description = given ? authors : (storedDescription(services, sha) ?? summary);
  return { description, given, sha, size: body.length, body: body.length <= maxKeptChars ? body : undefined };
}
