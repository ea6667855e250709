import { OstrelError } from '../../../common/errors.ts';
import { securityMethods } from '../../../common/methods/security.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { maxSecurityTextChars } from '../../../common/security/security-topics.ts';
import { agentSessionOf } from '../../security/agent-session.ts';
import { changeAuthor } from '../../security/changes/change-author.ts';
import { lastingGrants, takeBackGrant } from '../../security/lasting-grants/lasting-grants.ts';
import { besideOthers, withBoth } from '../prompts/text-entry.ts';
import { type Handler, registrar } from '../registrar.ts';

const listTopics: Handler<'security.topics'> = ({ mode }, { services }) => services.securityTexts.list(mode);

const saveTopic: Handler<'security.saveTopic'> = (params, { services, scope }) => {
  if (!isOwnWindowOrDevice(scope)) {
    throw new OstrelError(
      'forbidden',
      "security.saveTopic is the person's own save from Settings › Security. In Trust AI mode I change a text by editing its file in <data>/security/trust/ when the person clearly wants the change; in Secure mode the texts are theirs and the app keeps them closed to me.",
    );
  }
  const { mode, topic, text, over } = params;
  const both =
    text === null ? null : withBoth(text, over, services.securityTexts.text(mode, topic), maxSecurityTextChars);
  return services.securityTexts.save(mode, topic, both, changeAuthor(services, scope));
};

const saveTrustAgreement: Handler<'security.saveTrustAgreement'> = (params, context) => {
  agentSessionOf(context);
  const { topic, text, over } = params;
  const { securityTexts } = context.services;
  const both = besideOthers(text, over, securityTexts.text('trust', topic));
  return securityTexts.save('trust', topic, both, () => agentSessionOf(context));
};

const listRequests: Handler<'security.requests'> = (_, { services }) => services.security.requests();

/** The gate itself looks at who is calling. */
const answerRequest: Handler<'security.answer'> = ({ id, answer }, { services }) => {
  services.security.answer(id, answer);
  return { ok: true };
};

const listGrants: Handler<'security.grants'> = (_, { services }) => lastingGrants(services);

/** Taken back already, it is as the person wants it. */
const takeBack: Handler<'security.takeBack'> = ({ id }, { services }) => {
  takeBackGrant(services, id);
  return { ok: true };
};

const listOpenApps: Handler<'security.apps'> = (_, { services }) => services.computer.openApps();

export const registerSecurityRpc = registrar(securityMethods, {
  'security.topics': { agent: 'open', run: listTopics },
  'security.saveTopic': { agent: 'person', secure: true, run: saveTopic },
  'security.saveTrustAgreement': { agent: 'setup', secure: true, run: saveTrustAgreement },
  'security.requests': { agent: 'open', run: listRequests },
  // Whether a yes lasts, the gate knows.
  'security.answer': { agent: 'person', lasts: false, run: answerRequest },
  'security.grants': { agent: 'open', run: listGrants },
  'security.takeBack': { agent: 'person', lasts: false, run: takeBack },
  'security.apps': { agent: 'open', run: listOpenApps },
});
