import type { Agent } from '../../../common/records/agent.ts';
import type { Mode } from '../../../common/records/mode.ts';
import { asLines } from '../../../common/text/wording.ts';
import type { Services } from '../../services.ts';
import { mainSkillsLines } from '../agent-core/folder-prompt-texts.ts';
import { skillLine } from '../skills/skill-line.ts';
import { toolSwitches } from '../texts/tool-switches.ts';
import type { Reach } from './reach.ts';

/** The index of the agent's skills in its mode, then its main skills. */
export function skillsSection(services: Services, agent: Agent, mode: Mode, { tools, specs }: Reach): string {
  const skills = services.skills.indexFor(agent, mode);
  const main = mainSkillsLines(services, agent, tools);
  if (skills.length === 0) return main ? `## Skills\n${main}` : '';
  const index = services.promptTexts.render('skills', {
    skills: skills.map((skill) => skillLine(skill, tools)).join('\n'),
    count: String(skills.length),
    ...toolSwitches(specs),
  });
  return asLines([index || (main && '## Skills'), main]);
}
