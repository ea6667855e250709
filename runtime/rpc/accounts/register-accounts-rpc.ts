import { accountMethods } from '../../../common/methods/accounts.ts';
import { githubMethods } from '../../../common/methods/github.ts';
import { passesSecretOn } from '../../security/agent-need.ts';
import { registrar } from '../registrar.ts';
import {
  changeAccount,
  checkAccount,
  connectAccount,
  countRunningTurns,
  detectAccounts,
  disconnectAccount,
  listAccounts,
  listUsage,
  runAccountTest,
  testEndpoint,
  usePlanReset,
} from './accounts.ts';
import { setupCredits } from './setup-credits.ts';
import { declineFoundLogin, handOverSignInCode, installCli, signOut, startSignIn, useFoundLogin } from './sign-ins.ts';
import { openUnlessStoredKey } from './stored-key-guard.ts';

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
