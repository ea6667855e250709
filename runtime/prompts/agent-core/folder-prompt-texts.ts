import type { Agent } from '../../../common/records/agent.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import type { Services } from '../../services.ts';
import { isAgentFolderName } from '../../storage/agent-folder.ts';
import { skillLine } from '../skills/skill-line.ts';

const maxMainSkills = 40;

/** The section of the system prompt that holds an agent's standing text. */
export function systemMdSection({ agentCore }: Services, agent: Agent, standingText: string): string {
  const folder = isAgentFolderName(agent.id) && agentCore.folder(agent.id);
  const text = standingText.trim();
  if (!folder && !text) return '';
  const place = folder ? `, in my folder ${folder} beside my main skills (skills/)` : '';
  return presentTexts([
    '# My SYSTEM.md',
    `My whole standing text${place}. My role and what I have here are mine, and I rewrite them as I learn the work; the "# How I work" after them is the team's standard, which Tamsel keeps current, until I write my own under that heading.`,
    text,
  ]).join('\n');
}

/** The end of the skills section; empty for an agent without main skills. */
export function mainSkillsLines({ agentCore }: Services, agent: Agent, tools: ReadonlySet<string>): string {
  const skills = agentCore.mainSkills(agent).filter(({ description }) => description.trim());
  if (skills.length === 0) return '';
  const more = skills.length - maxMainSkills;
  return presentTexts([
    `My main skills (in my folder${tools.has('knowledge.open') ? ', knowledge.open by name' : ''}):`,
    ...skills.slice(0, maxMainSkills).map((skill) => skillLine(skill, tools)),
    more > 0 && `- and ${more} more${tools.has('knowledge.find') ? ' (knowledge.find lists them)' : ''}`,
  ]).join('\n');
}
