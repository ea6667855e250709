import { signal } from '@preact/signals';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';

export const accountList = signal<Account[]>([]);
export const modelList = signal<CatalogModel[]>([]);
