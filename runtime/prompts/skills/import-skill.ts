import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { throwBadRequest } from '../../../common/errors.ts';
import { isSkillKey } from '../../../common/records/skill.ts';
import { cleanLine } from '../../../common/text/cut-text.ts';
import { freeName } from '../../../common/text/free-name.ts';
import type { Services } from '../../services.ts';
import { writeNewFile } from './install-skill-folder.ts';
import type { SkillInput } from './save-skill.ts';
import { skillFileIn, skillFileText } from './skill-file.ts';
import { normalizeModeKeys } from './skill-keys.ts';
import { rootOfNewSkill } from './skill-roots.ts';

export interface SkillImport extends Pick<SkillInput, 'name' | 'body' | 'ownerAgentId' | 'main'> {
  description: string;
  modes: readonly string[];
}

/** Writes a skill that replaces none, and gives the name it got. */
export function importSkill({ skills, paths }: Services, input: SkillImport): string {
  const description = cleanLine(input.description);
  if (!isSkillKey(input.name) || !description) throwBadRequest('This skill has no valid name or description.');
  const modes = normalizeModeKeys(input.modes);
  const root = rootOfNewSkill(paths, input);
  const taken = new Set(skills.every().map(({ name }) => name));
  const name = freeName(input.name, (free) => taken.has(free) || existsSync(join(root, free)), { longest: 64 });
  const folder = join(root, name);
  mkdirSync(root, { recursive: true });
  mkdirSync(folder);
  try {
    const text = skillFileText({ name, description, modes, always: false, derivedFrom: [], body: input.body });
    writeNewFile(skillFileIn(folder), text);
  } catch (error) {
    rmSync(folder, { recursive: true, force: true });
    throw error;
  }
  return name;
}
