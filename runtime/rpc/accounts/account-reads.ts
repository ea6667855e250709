import type { Handler } from '../registrar.ts';

export const listAccounts: Handler<'accounts.list'> = (_, { services }) => services.accounts.list();

export const countRunningTurns: Handler<'accounts.running'> = (_, { services: { dispatcher, runs } }) => {
  const counts = new Map<string, number>();
  for (const { runId, deviceId } of dispatcher.activity()) {
    const accountId = deviceId ? undefined : runs.get(runId)?.accountId;
    if (accountId) counts.set(accountId, (counts.get(accountId) ?? 0) + 1);
  }
  return Object.fromEntries(counts);
};

export const detectAccounts: Handler<'accounts.detect'> = ({ force }, { services }) => services.accounts.detect(force);

export const listUsage: Handler<'usage.list'> = ({ refresh }, { services }) => services.accounts.usage(refresh);
