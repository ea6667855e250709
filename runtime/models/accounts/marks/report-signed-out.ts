import type { Account } from '../../../../common/records/account.ts';
import type { Services } from '../../../services.ts';

interface ReloginHandler {
  signedOut(account: Account): void;
}

const handlers = new WeakMap<object, ReloginHandler>();

/** From now on the handler takes the service's lapsed logins. Gives the function that ends this registration. */
export function registerRelogin(accounts: Services['accounts'], handler: ReloginHandler): () => void {
  handlers.set(accounts, handler);
  return () => {
    if (handlers.get(accounts) === handler) handlers.delete(accounts);
  };
}

export function reportSignedOut(services: Pick<Services, 'accounts' | 'notifications'>, account: Account): void {
  const handler = handlers.get(services.accounts);
  if (handler) handler.signedOut(account);
  else {
    services.notifications.notify({
      kind: 'todo',
      title: `Sign in to ${account.label}`,
      body: `Agents cannot use ${account.label} until you sign in again in Settings › Models.`,
    });
  }
}
