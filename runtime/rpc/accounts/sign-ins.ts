import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import type { Handler } from '../registrar.ts';
import { requireOwnClick } from './require-own-click.ts';

export const useFoundLogin: Handler<'accounts.useFound'> = (params, context) => {
  requireOwnClick(context, 'Using a found sign-in');
  return context.services.accounts.found.useFound(params.key, { thisPcOnly: params.thisPcOnly });
};

export const declineFoundLogin: Handler<'accounts.declineFound'> = async (params, context) => {
  requireOwnClick(context, 'Declining a found sign-in');
  await context.services.accounts.found.declineFound(params.key);
  return { ok: true };
};

export const startSignIn: Handler<'accounts.login'> = ({ id }, { scope, services }) =>
  services.accounts.login(id, { page: isOwnWindowOrDevice(scope), away: scope.kind === 'device' });

export const handOverSignInCode: Handler<'accounts.loginCode'> = ({ id, code }, { services }) =>
  services.accounts.loginCode(id, code);

export const signOut: Handler<'accounts.logout'> = async ({ id }, { services }) => {
  await services.accounts.logout(id);
  return { ok: true };
};

export const installCli: Handler<'accounts.install'> = async ({ provider }, { services }) => {
  await services.accounts.install(provider);
  return { ok: true };
};
