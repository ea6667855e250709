import type { Handler } from '../registrar.ts';
import { requireOwnClick } from './require-own-click.ts';
import { guardStoredKey } from './stored-key-guard.ts';

export const connectAccount: Handler<'accounts.add'> = (params, context) => {
  const { envVar, detected } = params;
  if (detected) requireOwnClick(context, 'Adding a found sign-in again');
  const { provider, label, apiKey, baseUrl } = params;
  const fields = { provider, label, apiKey, baseUrl, envVar, detected };
  guardStoredKey(context, fields);
  return context.services.accounts.add(fields, { away: context.scope.kind === 'device' });
};

export const changeAccount: Handler<'accounts.update'> = ({ id, ...patch }, context) => {
  if (patch.extraUsage) requireOwnClick(context, "Allowing a plan's extra usage");
  if (patch.thisPcOnly !== undefined) requireOwnClick(context, 'Choosing where a sign-in is used');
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
