import { throwBadRequest } from '../../../common/errors.ts';
import {
  beginsWithHowIWork,
  beginsWithRole,
  howIWorkHeading,
  splitHowIWork,
} from '../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { TextEntry } from '../../../common/records/text-entry.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { trustAgreements } from '../../../common/security/security-topics.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import type { Services } from '../../services.ts';
import { refuseOnCompanyAgent } from '../../visibility/company-agents.ts';
import type { Handler } from '../registrar.ts';
import {
  agentTextEntries,
  howIWorkEntry,
  humanMdEntry,
  languageEntry,
  requireExistingAgent,
  systemMdEntry,
  trustTextEntry,
} from './agent-text-entries.ts';
import { besideOthers, readPlainText } from './text-entry.ts';

const trustPrefix = 'security/trust/';

export const setAgentText: Handler<'agents.setText'> = ({ agentId, id, text: sent, over }, { services, scope }) => {
  const by = callingAgentId(scope) ? 'agent' : 'owner';
  const agent = requireExistingAgent(services, agentId);
  refuseOnCompanyAgent(services, agentId);
  const stored = over === undefined ? undefined : agentTextEntries(services, agent).find((entry) => entry.id === id);
  const text = readPlainText(besideOthers(sent, over, stored?.text ?? ''));
  if (id.startsWith(trustPrefix)) return setTrustText(services, agent, id.slice(trustPrefix.length), text);
  switch (id) {
    case 'how':
      saveInstructions(services, agent, { how: ownHowPart(services, agent, text) }, by);
      return howIWorkEntry(services, agent);
    case 'system':
      saveInstructions(services, agent, { rest: text ?? '' }, by);
      return systemMdEntry(services, agent);
    case 'language':
      services.promptTexts.saveCopy(
        'language',
        text === languageEntry(services, agent).standard ? undefined : text,
        agentId,
      );
      return languageEntry(services, agent);
    case 'human':
      services.agentCore.setHuman(agentId, text ?? '');
      return humanMdEntry(services, agent);
    default:
      return throwBadRequest("An agent's own texts are how, system, language, security/trust/<topic> and human.");
  }
};

/** Empty for a text that only repeats the standard, so that the agent goes on following it. */
function ownHowPart(services: Services, agent: Agent, text: string | undefined): string {
  if (!text) return '';
  const how = beginsWithHowIWork(text) ? text : `${howIWorkHeading}\n${text}`;
  const isStandard = how === howIWorkEntry(services, agent).standard || how === services.promptTexts.text('standard');
  return isStandard ? '' : how;
}

function saveInstructions(
  { agents }: Services,
  agent: Agent,
  change: { how?: string; rest?: string },
  by: 'owner' | 'agent',
): void {
  const { how, rest } = { ...splitHowIWork(agents.instructions(agent.id, 'owner')), ...change };
  // Without the heading the rest would count as more of "How I work", and go with it at its next edit.
  const role = how && rest && !beginsWithRole(rest) ? `## My role\n\n${rest}` : rest;
  agents.update(agent.id, { instructions: presentTexts([how, role]).join('\n\n') }, by);
}

function setTrustText(services: Services, agent: Agent, name: string, text: string | undefined): TextEntry {
  const topic =
    trustAgreements.find((each) => each === name) ?? throwBadRequest(`No Trust AI agreement is named ${name}.`);
  services.securityTexts.saveAgent(topic, agent.id, text ?? null);
  return trustTextEntry(services, agent, topic);
}
