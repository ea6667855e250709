import { dropUndefined } from '../../../../common/columns.ts';
import { onDefaultLogin } from '../../../../common/models/accounts/default-login.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { DetectedCli, LoginOffer } from '../../../../common/records/detection-report.ts';
import { pathKey } from '../../../../machine/files/path-keys.ts';
import type { LoginIdentity } from '../sign-ins/homes/login-files.ts';
import { sameEmail } from '../sign-ins/homes/login-files.ts';
import type { SharedHome } from '../sign-ins/homes/shared-homes.ts';
import { defaultLoginKey, homeKey, matchesLogin } from './login-keys.ts';

export type SharedLogin = SharedHome & LoginIdentity;

interface Known {
  accounts: Account[];
  dismissed: string[];
}

export function defaultLoginAccount(accounts: Account[], provider: string): Account | undefined {
  return accounts.find((account) => account.provider === provider && onDefaultLogin(account));
}

export function holdsHome(account: Account, { id, home }: SharedHome): boolean {
  return account.id === id || (!!account.home && pathKey(account.home) === pathKey(home));
}

/** The PC's own logins that are no account yet. */
export function thisPcOffers(
  clis: DetectedCli[],
  identityOf: (provider: string) => LoginIdentity,
  { accounts, dismissed }: Known,
): LoginOffer[] {
  return clis.flatMap(({ provider, loggedIn }) => {
    const key = defaultLoginKey(provider);
    if (!loggedIn || dismissed.includes(key) || defaultLoginAccount(accounts, provider)) return [];
    const identity = identityOf(provider);
    const declined = dismissed.some((stored) => matchesLogin(stored, provider, identity)) || undefined;
    return dropUndefined<LoginOffer>({ key, provider, where: 'this-pc', email: identity.email, declined });
  });
}

/** The logins that other companies on this PC made; several homes of one login make one offer. */
export function otherCompanyOffers(shared: SharedLogin[], { accounts, dismissed }: Known): LoginOffer[] {
  const isRemoved = ({ provider, home }: SharedLogin) => dismissed.includes(homeKey(provider, home));
  const isDeclined = (login: SharedLogin) =>
    isRemoved(login) || dismissed.some((key) => matchesLogin(key, login.provider, login));
  const groups: [SharedLogin, ...SharedLogin[]][] = [];
  for (const login of shared) {
    if (login.signedIn === false || accounts.some((a) => holdsHome(a, login) || sameAddress(a, login))) continue;
    const group = groups.find(([first]) => sameAddress(first, login) && ownersAgree(first, login));
    if (group) group.push(login);
    else groups.push([login]);
  }
  return groups.map((group) => {
    const { provider, home, email } = group.find(isRemoved) ?? group[0];
    const declined = group.some(isDeclined) || undefined;
    return dropUndefined<LoginOffer>({
      key: homeKey(provider, home),
      provider,
      where: 'other-company',
      email,
      declined,
    });
  });
}

function sameAddress(a: Pick<Account, 'provider' | 'email'>, b: SharedLogin): boolean {
  return a.provider === b.provider && sameEmail(a.email, b.email);
}

function ownersAgree(a: LoginIdentity, b: LoginIdentity): boolean {
  return !a.who || !b.who || a.who === b.who;
}
