import { trimmed } from '../../../common/json.ts';
import { agentFolderMethods } from '../../../common/methods/agent-folder.ts';
import type { AgentNeed } from '../../security/agent-need.ts';
import { registrar } from '../registrar.ts';
import { getAgentFolder, setHome, setHuman } from './agent-folder.ts';

/** What lies in the folder enters the agent's prompt. */
const setsHome: AgentNeed = ({ agentId, home }, callerId) => {
  if (callerId === undefined || agentId !== callerId) return 'setup';
  return trimmed(home) ? { capability: 'read', path: trimmed(home) } : 'open';
};

export const registerAgentCoreRpc = registrar(agentFolderMethods, {
  'agents.core': { agent: 'open', run: getAgentFolder },
  'agents.setHome': { agent: setsHome, secure: true, run: setHome },
  'agents.setHuman': { agent: 'setup', run: setHuman },
});
