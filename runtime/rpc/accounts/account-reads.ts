import { cliProviders } from '../../../common/models/providers.ts';
import { engineOf } from '../../models/accounts/account-engine.ts';
import type { Handler } from '../registrar.ts';

export const listAccounts: Handler<'accounts.list'> = (_, { services }) => services.accounts.list();

export const countRunningTurns: Handler<'accounts.running'> = (_, { services }) =>
  Object.fromEntries(services.dispatcher.accountsInUse());

export const detectAccounts: Handler<'accounts.detect'> = async ({ force }, { services }) => ({
  ...(await services.accounts.detect(force)),
  cannotRun: cliProviders.filter((provider) => !engineOf(services, provider)),
});

export const listUsage: Handler<'usage.list'> = ({ refresh }, { services }) => services.accounts.usage(refresh);
