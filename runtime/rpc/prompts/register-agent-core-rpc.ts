import { agentFolderMethods } from '../../../common/methods/agent-folder.ts';
import { switchUnlessSelf } from '../../security/agent-need.ts';
import { registrar } from '../registrar.ts';
import { getAgentFolder, setHome, setHuman } from './agent-folder.ts';

export const registerAgentCoreRpc = registrar(agentFolderMethods, {
  'agents.core': { agent: 'open', run: getAgentFolder },
  'agents.setHome': { agent: switchUnlessSelf('setup'), secure: true, run: setHome },
  'agents.setHuman': { agent: 'setup', run: setHuman },
});
