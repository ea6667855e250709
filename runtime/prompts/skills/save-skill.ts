import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { SkillInfo } from '../../../common/records/skill.ts';
import { isSkillKey } from '../../../common/records/skill.ts';
import { cleanLine } from '../../../common/text/cut-text.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Services } from '../../services.ts';
import { keepValues } from '../../tools/pipeline/keep-values.ts';
import type { SkillDocument } from './install-skill-folder.ts';
import { installSkillFolder } from './install-skill-folder.ts';
import { readSkillFile } from './skill-copies.ts';
import { maxMarks, mergeDerivedFrom, skillFileIn, skillFileText } from './skill-file.ts';
import { normalizeModeKeys } from './skill-keys.ts';
import { refuseLinkedParents } from './skill-paths.ts';
import { rootOfNewSkill } from './skill-roots.ts';
import { summarizeMarkdown } from './summarize-markdown.ts';

export interface SkillInput {
  name: string;
  description?: string;
  body: string;
  /** Left out, the current ones stay; empty means every mode. */
  modes?: readonly string[];
  ownerAgentId?: string;
  main?: boolean;
  derivedFrom?: readonly string[];
  /** It was downloaded, and replaces an earlier install from that link with all its files. */
  linkedImport?: { url: string; documents: readonly SkillDocument[] };
}

/** Writes the skill, and gives the name under which it stands. */
export function saveSkill(services: Services, input: SkillInput): string {
  const { skills, paths } = services;
  const { ownerAgentId, main, linkedImport, body } = input;
  const givenName = input.name.trim();
  if (!isSkillKey(givenName)) throwBadRequest('Skill names are lowercase letters, digits and hyphens.');
  // Written, it would be no text file: nobody could read the skill, and its folder would hold the name.
  if (body.includes('\0')) throwBadRequest('A skill is plain text, without NUL characters.');
  const givenModes = input.modes && normalizeModeKeys(input.modes);
  if (linkedImport && (!ownerAgentId || main)) throwBadRequest('A link must install as the agent’s own skill.');

  const linkMark = linkedImport && `url:${linkedImport.url}`;
  const earlier = skills
    .every()
    .find((copy) => linkMark && copy.ownerAgentId === ownerAgentId && !copy.main && marksOf(copy).includes(linkMark));
  const name = earlier?.name ?? givenName;
  const current = skills.visible(ownerAgentId).get(name);
  if (linkedImport && current && current.id !== earlier?.id) throw nameInUse();
  if (main && current && ownerAgentId && current.ownerAgentId === ownerAgentId && !current.main) {
    throw new OstrelError(
      'conflict',
      `The name '${name}' is taken by another skill of this agent. Choose another name.`,
    );
  }

  const inPlace = current && isOverwritten(current, input);
  const target = inPlace ? current.path : join(rootOfNewSkill(paths, input), name);
  // A file in the new folder is a skill of another name, or one that cannot be read: somebody's text either way.
  if (!inPlace && existsSync(skillFileIn(target))) throw nameInUse();
  if (statSync(target, { throwIfNoEntry: false })?.isFile())
    throw new OstrelError('conflict', 'A file already has that name. Nothing was replaced.');

  // Whoever writes it for an agent has read it masked.
  const old = inPlace && !linkedImport ? readSkillFile(current.path) : undefined;
  const keptBody = typeof old === 'object' ? keepValues(services, old.body, body, `the skill ${name}`).text : body;
  const marks = mergeDerivedFrom(current ? marksOf(current) : [], input.derivedFrom ?? []);
  const text = skillFileText({
    name,
    description: cleanLine(input.description ?? '') || summarizeMarkdown(body) || name.replaceAll('-', ' '),
    derivedFrom: linkMark ? [...new Set([linkMark, ...marks])].slice(0, maxMarks) : marks,
    modes: givenModes ?? current?.modes ?? [],
    always: current?.always ?? false,
    body: keptBody,
  });
  if (linkedImport) {
    const { documents } = linkedImport;
    installSkillFolder({ base: paths.workspace, target, text, documents, replace: earlier !== undefined });
  } else {
    // An agent can lay links in its part of the workspace, and the gate is not asked where they lead.
    const inAgentsWorkspace = inPlace ? current.source === 'agent' && !current.main : ownerAgentId && !main;
    if (inAgentsWorkspace) refuseLinkedParents(paths.workspace, target);
    writeFileAtomic(skillFileIn(target), text);
  }
  return name;
}

/** An agent changes its own skills and the company's; of any other it makes a copy. */
function isOverwritten(current: SkillInfo, { ownerAgentId, main }: SkillInput): boolean {
  if (current.readOnly) return false;
  const isOwn = ownerAgentId !== undefined && current.ownerAgentId === ownerAgentId;
  return main ? isOwn : isOwn || ownerAgentId === undefined || current.source !== 'agent';
}

function marksOf({ path }: SkillInfo): string[] {
  const file = readSkillFile(path);
  return typeof file === 'string' ? [] : file.derivedFrom;
}

function nameInUse(): OstrelError {
  return new OstrelError('conflict', 'A different skill already uses that name. Nothing was replaced.');
}
