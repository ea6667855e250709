import { OstrelError } from '../../../common/errors.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { tryAccount } from '../../models/accounts/try/try-account.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Handler } from '../registrar.ts';
import { guardStoredKey } from './stored-key-guard.ts';

const ownServerAction = 'Saying whose server this is';

export const listAccounts: Handler<'accounts.list'> = (_, { services }) => services.accounts.list();

export const countRunningTurns: Handler<'accounts.running'> = (_, { services }) =>
  Object.fromEntries(services.turns.accountsInUse());

export const detectAccounts: Handler<'accounts.detect'> = ({ force }, { services }) => services.accounts.detect(force);

export const listUsage: Handler<'usage.list'> = ({ refresh }, { services }) => services.accounts.usage(refresh);

export const connectAccount: Handler<'accounts.add'> = (params, context) => {
  const { envVar, detected } = params;
  if (detected) requireOwnClick(context, 'Adding a found sign-in again');
  const { provider, label, apiKey, baseUrl, ownServer } = params;
  if (ownServer !== undefined) requireOwnClick(context, ownServerAction);
  const fields = { provider, label, apiKey, baseUrl, envVar, detected, ownServer };
  guardStoredKey(context, fields);
  return context.services.accounts.add(fields, { away: context.scope.kind === 'device' });
};

export const changeAccount: Handler<'accounts.update'> = ({ id, ...patch }, context) => {
  if (patch.extraUsage) requireOwnClick(context, "Allowing a plan's extra usage");
  if (patch.thisPcOnly !== undefined) requireOwnClick(context, 'Choosing where a sign-in is used');
  if (patch.ownServer !== undefined) requireOwnClick(context, ownServerAction);
  if (patch.planVoice) requireOwnClick(context, 'Using a ChatGPT plan for calls');
  return context.services.accounts.update(id, patch);
};

export const disconnectAccount: Handler<'accounts.remove'> = async ({ id }, { services }) => {
  await services.accounts.remove(id);
  return { ok: true };
};

export const usePlanReset: Handler<'accounts.useReset'> = async ({ id, creditId }, { services }) => ({
  outcome: await services.accounts.useReset(id, creditId),
});

export const testEndpoint: Handler<'accounts.test'> = ({ provider, baseUrl, apiKey }, context) => {
  guardStoredKey(context, { provider, baseUrl, apiKey });
  return context.services.accounts.test(provider, baseUrl, apiKey);
};

export const checkAccount: Handler<'accounts.check'> = async ({ id }, { services: { accounts } }) => {
  accounts.endRest(accounts.require(id).id);
  await accounts.checkNow(id);
  return accounts.require(id);
};

export const runAccountTest: Handler<'accounts.try'> = ({ id }, { services }) => tryAccount(services, id);

/** `action` opens the sentence of the refusal. */
function requireOwnClick({ scope }: RpcContext, action: string): void {
  if (isOwnWindowOrDevice(scope)) return;
  throw new OstrelError(
    'forbidden',
    `${action} is the person's own click – an agent or a script cannot do it for them.`,
  );
}
