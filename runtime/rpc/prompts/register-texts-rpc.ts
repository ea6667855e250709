import { textMethods } from '../../../common/methods/texts.ts';
import { switchUnlessSelf } from '../../security/agent-need.ts';
import { registrar } from '../registrar.ts';
import { agentPromptView } from './agent-prompt-view.ts';
import { companyTexts, setCompanyText } from './company-texts.ts';
import { setAgentText } from './set-agent-text.ts';
import { checkTextFeed, getTextFeed } from './text-feed-state.ts';

export const registerTextsRpc = registrar(textMethods, {
  'texts.feed': { agent: 'open', run: getTextFeed },
  'texts.check': { agent: 'setup', run: checkTextFeed },
  'texts.company': { agent: 'open', run: companyTexts },
  'texts.setCompany': { agent: 'setup', secure: true, run: setCompanyText },
  'agents.prompt': { agent: 'open', run: agentPromptView },
  'agents.setText': { agent: switchUnlessSelf('setup', 'agentId'), secure: true, run: setAgentText },
});
