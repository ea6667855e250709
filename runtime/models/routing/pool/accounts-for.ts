import type { Account } from '../../../../common/records/account.ts';
import type { Services } from '../../../services.ts';
import { originOf } from '../../../visibility/company-chats.ts';

/**
 * On a member's PC, an agent of the company works at the company's expense, never on what the member pays for. The demo's
 * models cost nobody anything.
 */
export function worksOnCompanysAccounts(
  { accounts, agents }: Pick<Services, 'accounts' | 'agents'>,
  agentId: string,
): boolean {
  return !accounts.demo && agents.get(agentId)?.ofCompany === true;
}

/** On a member's PC: the accounts that the company shares with it. */
export function companysAccounts(services: Pick<Services, 'accounts' | 'kv'>): Account[] {
  return services.accounts.list().filter(({ id }) => originOf(services, 'accounts', id) !== undefined);
}

/** Those that an agent may work on. Nobody in particular may use all. */
export function accountsFor(services: Pick<Services, 'accounts' | 'kv' | 'agents'>, agentId?: string): Account[] {
  const isCompanys = agentId !== undefined && worksOnCompanysAccounts(services, agentId);
  return isCompanys ? companysAccounts(services) : services.accounts.list();
}
