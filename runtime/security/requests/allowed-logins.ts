import type { LoginPass } from '../gate/gate-request.ts';
import type { Crowd, GrantServices } from '../lasting-grants/grant-kinds.ts';
import { grantOf, grantsNow, keepGrant } from '../lasting-grants/lasting-grants.ts';

export function isLoginAllowed(services: GrantServices, login: LoginPass, crowd?: Crowd): boolean {
  return sitesOf(login).some((site) => grantOf(services, 'login', { ...login, site, crowd }) !== undefined);
}

/** Of whoever's turn uses it, the gate has asked before. */
export function isLoginAllowedToSome(services: GrantServices, asked: LoginPass): boolean {
  const sites = sitesOf(asked);
  return grantsNow(services, 'login').some(
    ({ id, entry, site }) => id === asked.id && entry === asked.entry && sites.includes(site),
  );
}

function sitesOf({ site, host = site }: LoginPass): string[] {
  return [site, host];
}

/** Signing in takes several steps, so a yes for once holds as long as one that no step has used yet. */
export function allowLogin(services: GrantServices, login: LoginPass, always: boolean, crowd?: Crowd): void {
  keepGrant(services, 'login', { ...login, crowd }, { passing: !always });
}
