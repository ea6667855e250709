import { securityMethods } from '../../../common/methods/security.ts';
import { registrar } from '../registrar.ts';
import { answerRequest, listOpenApps, listRequests, listTopics, saveTopic, saveTrustAgreement } from './security.ts';

export const registerSecurityRpc = registrar(securityMethods, {
  'security.topics': { agent: 'open', run: listTopics },
  'security.saveTopic': { agent: 'person', secure: true, words: ['text'], run: saveTopic },
  'security.saveTrustAgreement': { agent: 'setup', secure: true, run: saveTrustAgreement },
  'security.requests': { agent: 'open', run: listRequests },
  'security.answer': { agent: 'person', run: answerRequest },
  'security.apps': { agent: 'open', run: listOpenApps },
});
