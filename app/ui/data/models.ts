import { signal } from '@preact/signals';
import type { Account, UsageSummary } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { rpc } from '../foundation/link/rpc.ts';

export const accountList = signal<Account[]>([]);
export const usageList = signal<UsageSummary[]>([]);
export const modelList = signal<CatalogModel[]>([]);
/** The person goes to the models' settings to enter a key that works. */
export const newKeyWanted = signal(false);
/** By account id: why its last sign-in failed. */
export const signInFailures = signal<Record<string, { message: string; at: number }>>({});

export async function reloadModels(refresh = false): Promise<CatalogModel[]> {
  modelList.value = await rpc.call('models.list', refresh ? { refresh } : undefined);
  return modelList.peek();
}

export function clearSignInFailure(accountId: string): void {
  const { [accountId]: cleared, ...rest } = signInFailures.peek();
  if (cleared) signInFailures.value = rest;
}

export function modelOf(id: string | undefined): CatalogModel | undefined {
  return modelList.value.find((model) => model.id === id) ?? modelList.value.find(({ model }) => model === id);
}

export function modelName(id: string): string {
  return modelOf(id)?.name ?? id.slice(id.lastIndexOf(':') + 1);
}
