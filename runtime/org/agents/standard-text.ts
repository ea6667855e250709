import type { AgentRole } from '../../../common/org/agent-role.ts';
import { splitHowIWork } from '../../../common/org/instruction-sections.ts';
import type { SecurityMode } from '../../../common/security/security-settings.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import type { PromptTexts } from '../../prompts/texts/prompt-texts.ts';
import type { TemplateValues } from '../../prompts/texts/render-template.ts';

export function standardFlags(role: AgentRole, mode: SecurityMode = 'trust'): TemplateValues {
  const flag = (on: boolean) => (on ? 'yes' : '');
  return { leads: flag(role === 'manager'), trust: flag(mode === 'trust'), secure: flag(mode === 'secure') };
}

export function ownerVars(settings: Settings): TemplateValues {
  const name = settings.profile.name.trim() || 'the person';
  return { owner: name, user_name: name };
}

/** The company's way of working, for an agent that has not written its own. */
export function standardHowIWork(
  promptTexts: PromptTexts,
  role: AgentRole,
  values: TemplateValues,
  mode?: SecurityMode,
): string {
  return splitHowIWork(promptTexts.render('standard', { ...values, ...standardFlags(role, mode) })).how;
}
