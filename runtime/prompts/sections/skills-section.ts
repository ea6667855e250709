import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Mode } from '../../../common/records/mode.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { asLines } from '../../org/agent-texts/wording.ts';
import type { Services } from '../../services.ts';
import { mainSkillsLines } from '../agent-core/folder-prompt-texts.ts';
import { toolSwitches } from '../texts/tool-switches.ts';
import type { Reach } from './reach.ts';

/** The index of the agent's skills in its mode, then its main skills. */
export function skillsSection(services: Services, agent: Agent, mode: Mode, { tools, specs }: Reach): string {
  const skills = attempt(() => services.skills.indexFor(agent, mode)) ?? [];
  const main = attempt(() => mainSkillsLines(services, agent, tools));
  if (skills.length === 0) return main ? `## Skills\n${main}` : '';
  const index = services.prompts.render('skills', {
    skills: skills.map(({ name, description }) => `- ${name} – ${brief(description, 300)}`).join('\n'),
    count: String(skills.length),
    folders: [...new Set(skills.map(({ path }) => dirname(path)))].sort().join(' or '),
    ...toolSwitches(specs),
  });
  return asLines([index || (main && '## Skills'), main]);
}
