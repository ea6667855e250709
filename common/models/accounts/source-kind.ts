import type { Account } from '../../records/account.ts';
import type { CatalogModel } from '../../records/catalog-model.ts';
import { isCliProvider } from '../coding-agents.ts';
import { isLocalProvider } from '../providers.ts';
import { billingClass } from './billing-class.ts';

/** What is paid already comes first. */
export const sourceKinds = ['plan', 'local', 'endpoint', 'API key'] as const;
export type SourceKind = (typeof sourceKinds)[number];

/** How a turn on the model is paid. */
export function sourceKind({ provider }: Pick<CatalogModel, 'provider'>, account?: Account): SourceKind {
  if (!account) return isLocalProvider(provider) ? 'local' : isCliProvider(provider) ? 'plan' : 'API key';
  const billing = billingClass(account);
  if (billing !== 'free') return billing === 'paid' ? 'API key' : 'plan';
  return account.auth === 'local' || isLocalProvider(account.provider) ? 'local' : 'endpoint';
}
