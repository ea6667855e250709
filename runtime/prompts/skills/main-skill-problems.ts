import type { MainSkillProblem } from '../../../common/records/skill.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { SkillRegistry } from './skill-registry.ts';

export function mainSkillProblems(_folder: string, _agentId: string, _registry: SkillRegistry): MainSkillProblem[] {
  return refuseNotBuilt('mainSkillProblems');
}
