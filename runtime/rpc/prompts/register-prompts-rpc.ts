import { trimmed } from '../../../common/json.ts';
import { agentFolderMethods } from '../../../common/methods/agent-folder.ts';
import { textMethods } from '../../../common/methods/texts.ts';
import { type AgentNeed, switchUnlessSelf } from '../../security/agent-need.ts';
import { registrar } from '../registrar.ts';
import { agentPromptView, getAgentFolder, setHome, setHuman } from './agent-prompt-view.ts';
import { checkTextFeed, companyTexts, getTextFeed, setCompanyText } from './company-texts.ts';
import { setAgentText } from './set-agent-text.ts';

/** What lies in the folder enters the agent's prompt. */
const setsHome: AgentNeed = ({ agentId, home }, callerId) => {
  if (callerId === undefined || agentId !== callerId) return 'setup';
  return trimmed(home) ? { capability: 'read', path: trimmed(home) } : 'open';
};

export const registerAgentCoreRpc = registrar(agentFolderMethods, {
  'agents.core': { agent: 'open', run: getAgentFolder },
  'agents.setHome': { agent: setsHome, secure: true, run: setHome },
  'agents.setHuman': { agent: 'setup', words: ['text'], run: setHuman },
});

export const registerTextsRpc = registrar(textMethods, {
  'texts.feed': { agent: 'open', run: getTextFeed },
  'texts.check': { agent: 'setup', run: checkTextFeed },
  'texts.company': { agent: 'open', run: companyTexts },
  'texts.setCompany': { agent: 'setup', secure: true, words: ['text'], run: setCompanyText },
  'agents.prompt': { agent: 'open', run: agentPromptView },
  'agents.setText': { agent: switchUnlessSelf('setup', 'agentId'), secure: true, words: ['text'], run: setAgentText },
});
