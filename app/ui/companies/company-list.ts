import { signal } from '@preact/signals';
import type { CompanyView } from '../../../common/records/company.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';
import { isPcWindow } from '../foundation/platform.ts';

/** The companies of this PC. Only the desktop window manages them; elsewhere there are none. */
export const companyList = signal<CompanyView[]>([]);

export const canListCompanies = (): boolean => isPcWindow && canCall('companies.list');

/** The other companies are asked for their facts, which takes up to three seconds. */
export async function reloadCompanies(): Promise<void> {
  if (!canListCompanies()) return;
  const answer = await rpc.call('companies.list', { facts: true }).catch(() => undefined);
  if (answer) companyList.value = answer.companies;
}

/** The company of this window, if it is new and made to join another one. */
export async function companyMadeToJoin(): Promise<CompanyView | undefined> {
  if (!canListCompanies()) return undefined;
  const answer = await rpc.call('companies.list', {}).catch(() => undefined);
  return answer?.companies.find(({ current, start }) => current && start === 'join');
}
