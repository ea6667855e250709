import { attempt } from '../../../common/attempt.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Mode } from '../../../common/records/mode.ts';
import { asLines } from '../../../common/text/wording.ts';
import type { Services } from '../../services.ts';
import { moreToolsText } from '../../tools/offer/more-tools-text.ts';
import { toolOffer } from '../../tools/offer/tool-offer.ts';
import { wireName } from '../../tools/wire-names.ts';
import { mainSkillsLines, systemMdSection } from '../agent-core/folder-prompt-texts.ts';
import { richAnswersSection } from '../help/rich-answers-section.ts';
import { skillLine } from '../skills/skill-line.ts';
import { languageVariant } from '../texts/prompt-names.ts';
import { toolSwitches } from '../texts/tool-switches.ts';
import { securitySection } from './agreement/security-section.ts';
import { environmentSection } from './environment/environment-section.ts';
import type { StableRequest, SystemSection } from './prompt.ts';
import { promptValues } from './prompt-values.ts';
import { type Reach, reachOf } from './reach.ts';
import { standingText } from './standing-text.ts';

/**
 * The stable half of an agent's system prompt, without secrets. Providers cache it by its bytes, so nothing in it may
 * depend on the time, on the turn or on the order in which things were last used.
 */
export function buildSystemSections(services: Services, request: StableRequest): SystemSection[] {
  const { promptTexts, agentCore, catalog, settings, secrets } = services;
  const { agent, mode, route, reader } = request;
  const reach = reachOf(services, request);
  const values = { ...toolSwitches(reach.specs), ...promptValues(services, agent, reader) };
  const language = () =>
    promptTexts.render('language', values, { agentId: agent.id, variant: languageVariant(settings.get()) });

  const texts = {
    identity: promptTexts.render('identity', values),
    'system-md': systemMdSection(services, agent, standingText(services, agent, values, reader)),
    environment: environmentSection(services, reach, reader),
    skills: skillsSection(services, agent, mode, reach),
    'more-tools': moreToolsSection(services, request, reach),
    'rich-answers': richAnswersSection({
      tier: catalog.get(route.modelId)?.tier === 'local' ? 'lite' : 'full',
      helpTool: reach.tools.has('ui.help') ? wireName('ui.help') : undefined,
    }),
    mode: under(`## Mode: ${mode.name}`, modeText(mode)),
    security: securitySection(services, values.user_name, agent.id),
    language: under('## Language', attempt(language)),
    human: under(
      `## From ${values.user_name}`,
      attempt(() => agentCore.humanForPrompt(agent.id)),
    ),
  };
  return Object.entries(texts).flatMap(([name, text]) => (text.trim() ? { name, text: secrets.redact(text) } : []));
}

/** The index of the agent's skills in its mode, then its main skills. */
function skillsSection(services: Services, agent: Agent, mode: Mode, { tools, specs }: Reach): string {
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

function moreToolsSection(services: Services, { agent, mode, route, direct }: StableRequest, reach: Reach): string {
  const names = direct ?? attempt(() => toolOffer(services, { agent, mode: mode.key }, reach.caps).names) ?? [];
  return moreToolsText(reach.specs, names, { id: route.engine, ownSearch: reach.ownSearch !== undefined });
}

function under(heading: string, text: string | undefined): string {
  return text ? `${heading}\n${text}` : '';
}

/** The section has a heading of its own, so the title of the mode's file goes. */
function modeText({ instructions, description }: Mode): string {
  const text = instructions.replace(/\r\n?/g, '\n').replace(/^\s*# .*\n+/, '');
  return text.trim() || description.trim();
}
