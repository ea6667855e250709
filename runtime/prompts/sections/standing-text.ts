import { attempt } from '../../../common/attempt.ts';
import { agentRole } from '../../../common/org/agent-role.ts';
import { splitHowIWork } from '../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import { joined } from '../../../common/text/wording.ts';
import { stripStandardComment } from '../../org/agents/compose-instructions.ts';
import { standardFlags, standardHowIWork } from '../../org/agents/standard-text.ts';
import type { Services } from '../../services.ts';
import type { Reader } from '../../visibility/readers.ts';
import { cleanPromptText } from '../texts/clean-prompt-text.ts';
import type { PromptValues } from './prompt-values.ts';

/** An agent's role, then how it works (its own words or the team's standard), then the company's own lines. */
export function standingText(services: Services, agent: Agent, values: PromptValues, reader: Reader): string {
  const { agents, promptTexts, settings } = services;
  const { how, rest } = splitHowIWork(
    attempt(() => withoutComments(agents.instructions(agent.id).readBy(reader))) ?? '',
  );
  const howIWork = () => {
    const role = agentRole(agent, agents.reportsOf(agent.id));
    const mode = attempt(() => securitySettings(settings.get()).mode);
    // An agent's own part begins as a copy of the standard, placeholders included.
    return how
      ? promptTexts.fill('standard', how, { ...values, ...standardFlags(role, mode) })
      : standardHowIWork(promptTexts, role, values, mode);
  };
  const companyHow = attempt(() => promptTexts.render('company-how', values));
  return joined('\n\n', [
    rest,
    attempt(howIWork),
    companyHow && `## How we work here (${values.user_name}, Settings › AI)\n${companyHow}`,
  ]);
}

export function withoutComments(text: string): string {
  return cleanPromptText(stripStandardComment(text)).replace(/\n{3,}/g, '\n\n');
}
