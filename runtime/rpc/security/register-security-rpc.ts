import { securityMethods } from '../../../common/methods/security.ts';
import { registrar } from '../registrar.ts';
import {
  answerRequest,
  listGrants,
  listOpenApps,
  listRequests,
  listTopics,
  saveTopic,
  saveTrustAgreement,
  takeBack,
} from './security.ts';

export const registerSecurityRpc = registrar(securityMethods, {
  'security.topics': { agent: 'open', run: listTopics },
  'security.saveTopic': { agent: 'person', secure: true, words: ['text'], run: saveTopic },
  'security.saveTrustAgreement': { agent: 'setup', secure: true, run: saveTrustAgreement },
  'security.requests': { agent: 'open', run: listRequests },
  // Whether a yes lasts, the gate knows.
  'security.answer': { agent: 'person', lasts: false, run: answerRequest },
  'security.grants': { agent: 'open', run: listGrants },
  'security.takeBack': { agent: 'person', lasts: false, run: takeBack },
  'security.apps': { agent: 'open', run: listOpenApps },
});
