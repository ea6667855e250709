import { asObject } from '../../../common/json.ts';
import { orgMethods } from '../../../common/methods/agents.ts';
import { type AgentNeed, switchUnlessSelf } from '../../security/agent-need.ts';
import { registrar } from '../registrar.ts';
import { listVoices, voiceSample } from './agent-voices.ts';
import {
  archiveAgent,
  createAgent,
  getAgent,
  getInstructions,
  getOrgTree,
  listAgents,
  listTemplates,
  newPortrait,
  restoreAgent,
} from './agents.ts';
import { cancelRun, getAgentLog, listActivity, listRunItems, listRuns } from './runs.ts';
import { archiveSpace, listSpaces, saveSpace } from './spaces.ts';
import { updateAgent } from './update-agent.ts';

const ownTexts = switchUnlessSelf('setup');

/** On another PC an agent has what the security settings there allow. */
const changesAgent: AgentNeed = (params, agentId) =>
  'deviceId' in asObject(params.patch) ? 'setup' : ownTexts(params, agentId);

export const registerOrgRpc = registrar(orgMethods, {
  'spaces.list': { agent: 'open', colleague: 'member', run: listSpaces },
  'spaces.save': { agent: 'team', run: saveSpace },
  'spaces.archive': { agent: 'open', run: archiveSpace },

  'agents.list': { agent: 'open', colleague: 'member', run: listAgents },
  'agents.get': { agent: 'open', run: getAgent },
  'agents.instructions': { agent: 'setup', colleague: 'ceo', run: getInstructions },
  'agents.org': { agent: 'open', run: getOrgTree },
  'agents.templates': { agent: 'open', colleague: 'ceo', run: listTemplates },
  'agents.create': {
    agent: ({ deviceId }) => (deviceId ? 'setup' : 'team'),
    colleague: 'ceo',
    words: ['instructions'],
    run: createAgent,
  },
  'agents.update': { agent: changesAgent, colleague: 'ceo', words: ['patch'], run: updateAgent },
  'agents.newPortrait': { agent: switchUnlessSelf('setup'), colleague: 'ceo', run: newPortrait },
  'agents.voices': { agent: 'open', colleague: 'ceo', run: listVoices },
  'agents.voiceSample': { agent: 'setup', colleague: 'ceo', run: voiceSample },
  'agents.archive': { agent: 'team', colleague: 'ceo', run: archiveAgent },
  'agents.restore': { agent: 'team', colleague: 'ceo', run: restoreAgent },

  'agents.activity': { agent: 'open', colleague: 'member', run: listActivity },
  'agents.runs': { agent: 'open', run: listRuns },
  'agents.log': { agent: 'open', run: getAgentLog },
  'runs.items': { agent: 'open', run: listRunItems },
  'runs.cancel': { agent: 'open', run: cancelRun },
});
