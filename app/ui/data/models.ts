import { signal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { staysNearby } from '../../../common/models/providers.ts';
import type { Account, UsageSummary } from '../../../common/records/account.ts';
import { accountServes, type CatalogModel } from '../../../common/records/catalog-model.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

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

/** For whoever is about to choose one. What has changed comes as an event. */
export function useNewestModels(isChoosing = true): void {
  useEffect(() => {
    if (isChoosing && canCall('models.list')) rpc.call('models.list', { look: true }).catch(() => {});
  }, [isChoosing]);
}

export function clearSignInFailure(accountId: string): void {
  const { [accountId]: cleared, ...rest } = signInFailures.peek();
  if (cleared) signInFailures.value = rest;
}

export function modelOf(id: string | undefined): CatalogModel | undefined {
  return modelList.value.find((model) => model.id === id) ?? modelList.value.find(({ model }) => model === id);
}

/** What it is told stays on the person's PCs, in their network or on their own servers. */
export function isHomeModel(model: CatalogModel | undefined): boolean {
  if (!model || model.caps.passedOn) return false;
  return accountList.value.some((account) => accountServes(account, model) && staysNearby(account));
}

export function modelName(id: string): string {
  return modelOf(id)?.name ?? id.slice(id.lastIndexOf(':') + 1);
}
