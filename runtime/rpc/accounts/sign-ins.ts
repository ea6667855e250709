import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import type { Handler } from '../registrar.ts';

export const useFoundLogin: Handler<'accounts.useFound'> = ({ key, thisPcOnly }, { services }) =>
  services.accounts.found.useFound(key, { thisPcOnly });

export const declineFoundLogin: Handler<'accounts.declineFound'> = async ({ key }, { services }) => {
  await services.accounts.found.declineFound(key);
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
