import type { SkillInfo } from '../../../common/records/skill.ts';
import type { Services } from '../../services.ts';
import type { Need } from '../../tools/tool-definition.ts';

/** An agent that writes a skill of this name over the person's asks them in every mode: all agents follow that one. */
export function replacedSkillNeeds({ skills }: Pick<Services, 'skills'>, name: string, agentId?: string): Need[] {
  skills.invalidate();
  const seen = skills.get(name.trim(), agentId)?.info;
  if (!seen || !isPersonsSkill(seen)) return [];
  const about = `It replaces yours: the skill "${seen.name}" as all agents follow it.`;
  return [{ capability: 'setup', path: seen.path, eachTime: true, matter: `your skill ${seen.name}`, about }];
}

/** No agent makes one for the whole company. */
export function isPersonsSkill({ source, readOnly }: SkillInfo): boolean {
  return source === 'user' && !readOnly;
}
