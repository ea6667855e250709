import type { LoginPass } from '../gate/gate-request.ts';
import type { Crowd, GrantServices } from '../grants/grant-kinds.ts';
import { grantOf, grantsNow, keepGrant } from '../grants/grants.ts';

export function isLoginAllowed(services: GrantServices, login: LoginPass, crowd?: Crowd): boolean {
  return grantOf(services, 'login', { ...login, crowd }) !== undefined;
}

/** Of whoever's turn uses it, the gate has asked before. */
export function isLoginAllowedToSome(services: GrantServices, { id, entry, site }: LoginPass): boolean {
  return grantsNow(services, 'login').some((login) => login.id === id && login.entry === entry && login.site === site);
}

/** Signing in takes several steps, so a yes for once holds as long as one that no step has used yet. */
export function allowLogin(services: GrantServices, login: LoginPass, always: boolean, crowd?: Crowd): void {
  keepGrant(services, 'login', { ...login, crowd }, { passing: !always });
}
