import type { Handler } from '../registrar.ts';

export const listAccounts: Handler<'accounts.list'> = (_, { services }) => services.accounts.list();

export const countRunningTurns: Handler<'accounts.running'> = (_, { services }) =>
  Object.fromEntries(services.dispatcher.accountsInUse());

export const detectAccounts: Handler<'accounts.detect'> = ({ force }, { services }) => services.accounts.detect(force);

export const listUsage: Handler<'usage.list'> = ({ refresh }, { services }) => services.accounts.usage(refresh);
