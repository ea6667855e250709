import { OstrelError } from '../../../common/errors.ts';
import { accountMethods } from '../../../common/methods/accounts.ts';
import { githubMethods } from '../../../common/methods/github.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { tryAccount } from '../../models/accounts/try/try-account.ts';
import { passesSecretOn } from '../../security/agent-need.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { type Handler, registrar } from '../registrar.ts';
import { setupCredits } from './setup-credits.ts';
import { guardStoredKey, openUnlessStoredKey } from './stored-key-guard.ts';

const ownServerAction = 'Saying whose server this is';

const listAccounts: Handler<'accounts.list'> = (_, { services }) => services.accounts.list();

const countRunningTurns: Handler<'accounts.running'> = (_, { services }) =>
  Object.fromEntries(services.turns.accountsInUse());

const detectAccounts: Handler<'accounts.detect'> = ({ force }, { services }) => services.accounts.detect(force);

const listUsage: Handler<'usage.list'> = ({ refresh }, { services }) => services.accounts.usage(refresh);

const connectAccount: Handler<'accounts.add'> = (params, context) => {
  const { envVar, detected } = params;
  if (detected) requireOwnClick(context, 'Adding a found sign-in again');
  const { provider, label, apiKey, baseUrl, ownServer } = params;
  if (ownServer !== undefined) requireOwnClick(context, ownServerAction);
  const fields = { provider, label, apiKey, baseUrl, envVar, detected, ownServer };
  guardStoredKey(context, fields);
  return context.services.accounts.add(fields, { away: context.scope.kind === 'device' });
};

const changeAccount: Handler<'accounts.update'> = ({ id, ...patch }, context) => {
  if (patch.extraUsage) requireOwnClick(context, "Allowing a plan's extra usage");
  if (patch.thisPcOnly !== undefined) requireOwnClick(context, 'Choosing where a sign-in is used');
  if (patch.ownServer !== undefined) requireOwnClick(context, ownServerAction);
  if (patch.planVoice) requireOwnClick(context, 'Using a ChatGPT plan for calls');
  return context.services.accounts.update(id, patch);
};

const disconnectAccount: Handler<'accounts.remove'> = async ({ id }, { services }) => {
  await services.accounts.remove(id);
  return { ok: true };
};

const usePlanReset: Handler<'accounts.useReset'> = async ({ id, creditId }, { services }) => ({
  outcome: await services.accounts.useReset(id, creditId),
});

const testEndpoint: Handler<'accounts.test'> = ({ provider, baseUrl, apiKey }, context) => {
  guardStoredKey(context, { provider, baseUrl, apiKey });
  return context.services.accounts.test(provider, baseUrl, apiKey);
};

const checkAccount: Handler<'accounts.check'> = async ({ id }, { services: { accounts } }) => {
  accounts.endRest(accounts.require(id).id);
  await accounts.checkNow(id);
  return accounts.require(id);
};

const runAccountTest: Handler<'accounts.try'> = ({ id }, { services }) => tryAccount(services, id);

const useFoundLogin: Handler<'accounts.useFound'> = ({ key, thisPcOnly }, { services }) =>
  services.accounts.found.useFound(key, { thisPcOnly });

const declineFoundLogin: Handler<'accounts.declineFound'> = async ({ key }, { services }) => {
  await services.accounts.found.declineFound(key);
  return { ok: true };
};

const startSignIn: Handler<'accounts.login'> = ({ id }, { scope, services }) =>
  services.accounts.login(id, { page: isOwnWindowOrDevice(scope), away: scope.kind === 'device' });

const handOverSignInCode: Handler<'accounts.loginCode'> = ({ id, code }, { services }) =>
  services.accounts.loginCode(id, code);

const signOut: Handler<'accounts.logout'> = async ({ id }, { services }) => {
  await services.accounts.logout(id);
  return { ok: true };
};

const installCli: Handler<'accounts.install'> = async ({ provider }, { services }) => {
  await services.accounts.install(provider);
  return { ok: true };
};

export const registerAccountsRpc = registrar(accountMethods, {
  'accounts.list': { agent: 'open', secure: true, run: listAccounts },
  'accounts.running': { agent: 'open', secure: true, run: countRunningTurns },
  'accounts.detect': { agent: 'open', secure: true, run: detectAccounts },
  'accounts.add': { agent: 'accounts', secure: true, lasts: passesSecretOn, run: connectAccount },
  'accounts.update': { agent: 'accounts', secure: true, run: changeAccount },
  'accounts.setupCredits': { agent: 'person', secure: true, lasts: false, run: setupCredits },
  'accounts.useFound': { agent: 'person', secure: true, lasts: false, run: useFoundLogin },
  'accounts.declineFound': { agent: 'person', secure: true, lasts: false, run: declineFoundLogin },
  'accounts.login': { agent: 'accounts', secure: true, run: startSignIn },
  'accounts.loginCode': { agent: 'accounts', secure: true, run: handOverSignInCode },
  'accounts.logout': { agent: 'accounts', secure: true, run: signOut },
  'accounts.remove': { agent: 'accounts', secure: true, run: disconnectAccount },
  'accounts.install': { agent: 'accounts', secure: true, run: installCli },
  'accounts.check': { agent: 'accounts', secure: true, run: checkAccount },
  'accounts.try': { agent: 'accounts', secure: true, run: runAccountTest },
  'accounts.useReset': { agent: 'accounts', secure: true, run: usePlanReset },
  'accounts.test': { agent: openUnlessStoredKey, secure: true, lasts: passesSecretOn, run: testEndpoint },
  'usage.list': { agent: 'open', run: listUsage },
});

export const registerGithubRpc = registrar(githubMethods, {
  'github.status': { agent: 'open', run: (_, { services }) => services.github.view() },
  'github.signIn': { agent: 'accounts', secure: true, run: (_, { services }) => services.github.begin() },
  'github.signOut': { agent: 'accounts', secure: true, run: (_, { services }) => services.github.signOut() },
});

/** `action` opens the sentence of the refusal. */
function requireOwnClick({ scope }: RpcContext, action: string): void {
  if (isOwnWindowOrDevice(scope)) return;
  throw new OstrelError(
    'forbidden',
    `${action} is the person's own click – an agent or a script cannot do it for them.`,
  );
}
