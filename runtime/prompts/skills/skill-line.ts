import type { SkillInfo } from '../../../common/records/skill.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { skillFileIn } from './skill-file.ts';

/** A skill in a prompt. For an agent that cannot open it by its name, the line says which file to read. */
export function skillLine({ name, description, path }: SkillInfo, tools: ReadonlySet<string>): string {
  const line = `- ${brief(name, 100)} – ${brief(description, 300)}`;
  return tools.has('knowledge.open') ? line : `${line} (${skillFileIn(path).replace(/[\r\n]/g, ' ')})`;
}
