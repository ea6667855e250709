import { existsSync } from 'node:fs';
import { OstrelError } from '../../../common/errors.ts';
import { trimmed } from '../../../common/json.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { humanTextMax } from '../../../common/records/agent-folder-info.ts';
import { firstLine } from '../../../common/text/cut-text.ts';
import { mergeEdits } from '../../../common/text/merge-edits.ts';
import { engineIds } from '../../engines/contract/engine.ts';
import { buildSystemSections } from '../../prompts/sections/build-system-sections.ts';
import type { StableRequest } from '../../prompts/sections/prompt.ts';
import { promptValues } from '../../prompts/sections/prompt-values.ts';
import type { Services } from '../../services.ts';
import { agentFiles } from '../../storage/agent-folder.ts';
import { refuseOnCompanyAgent } from '../../visibility/company-agents.ts';
import { ownerReads } from '../../visibility/readers.ts';
import type { Handler } from '../registrar.ts';
import { agentTextEntries, fileOf, requireExistingAgent } from './agent-text-entries.ts';

export const agentPromptView: Handler<'agents.prompt'> = ({ agentId }, { services }) => {
  const agent = requireExistingAgent(services, agentId);
  const route = previewRoute(services, agent);
  const request = { agent, mode: services.modes.get(agent.mode), route, reader: ownerReads };
  const lastPrompt = fileOf(services, agent, agentFiles.lastPrompt);
  return {
    parts: buildSystemSections(services, request).map(({ name, text }) => ({
      name,
      title: firstLine(text).replace(/^[#\s]+/, '') || name,
      text,
    })),
    blocks: agentTextEntries(services, agent),
    values: promptValues(services, agent, ownerReads),
    lastPrompt: lastPrompt && existsSync(lastPrompt) ? lastPrompt : undefined,
  };
};

/** The prompt differs by engine and model; the preview takes those that the agent is most likely to run on. */
function previewRoute({ runs, engines }: Services, agent: Agent): StableRequest['route'] {
  const last = runs.listTopLevel(agent.id, 10).find(({ engine }) => engine);
  const pin = trimmed(agent.modelPolicy.pin);
  return {
    engine: engineIds.find((id) => id === last?.engine) ?? (engines.has('claude') ? 'claude' : 'compatible'),
    modelId: pin && pin !== 'auto' ? pin : (last?.model ?? ''),
  };
}

export const getAgentFolder: Handler<'agents.core'> = ({ agentId }, { services, scope }) =>
  services.agentCore.info(agentId, scope.kind === 'owner');

export const setHome: Handler<'agents.setHome'> = ({ agentId, home }, { services }) => {
  refuseOnCompanyAgent(services, agentId);
  return { home: services.agentCore.setHome(agentId, home) };
};

export const setHuman: Handler<'agents.setHuman'> = ({ agentId, text, over }, { services }) => {
  refuseOnCompanyAgent(services, agentId);
  const stored = services.agentCore.human(agentId);
  const both = over === undefined || stored === over ? text : mergeEdits(over, text, stored);
  if (both.length > humanTextMax) {
    const message = `Somebody else has written there, too. Both together are too long: at most ${humanTextMax} characters.`;
    throw new OstrelError('conflict', message);
  }
  return { human: services.agentCore.setHuman(agentId, both) };
};
