import { connectionIdOf } from '../../../../common/models/connection-entry.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import type { Engine } from '../../../engines/contract/engine.ts';
import type { Services } from '../../../services.ts';

export interface TestModel {
  /** The catalog's id. */
  id: string;
  model: string;
  effort: Effort;
}

const effortOrder: Effort[] = ['low', 'none', 'medium', 'high', 'xhigh', 'max'];

/** The cheapest chat model of the account. Before the catalog knows the account, the engine is asked. */
export async function pickTestModel(
  services: Pick<Services, 'settings' | 'catalog'>,
  engine: Engine,
  account: Account,
): Promise<TestModel | undefined> {
  const { catalog } = services;
  const [known] = catalog
    .list()
    .filter((entry) => entry.provider === account.provider && entry.accounts.includes(account.id) && isCheapChat(entry))
    .sort(cheaperFirst);
  if (known) return { id: known.id, model: known.model, effort: testEffort(known) };

  const connection = connectionIdOf(account, services.settings.get().providers);
  const [first] = (await engine.listModels(account).catch(() => []))
    .filter(({ hidden }) => !hidden)
    .map((listed) => ({ listed, entry: catalog.get(`${account.provider}:${listed.model}`) }))
    .filter(({ entry }) => !entry || isCheapChat(entry))
    .sort((a, b) => (a.entry && b.entry ? cheaperFirst(a.entry, b.entry) : Number(!a.entry) - Number(!b.entry)))
    .map(({ listed }) => listed);
  return first && { id: `${connection}:${first.model}`, model: first.model, effort: testEffort(first) };
}

function isCheapChat({ functions, strengths }: CatalogModel): boolean {
  return !functions?.length && strengths['cheap-chat'] !== -1;
}

function cheaperFirst(a: CatalogModel, b: CatalogModel): number {
  const cost = ({ relCost }: CatalogModel) => relCost ?? Number.MAX_VALUE;
  return cost(a) - cost(b) || tierIndex(a.tier) - tierIndex(b.tier) || (a.id < b.id ? -1 : 1);
}

function testEffort({ efforts, defaultEffort }: Pick<CatalogModel, 'efforts' | 'defaultEffort'>): Effort {
  return effortOrder.find((effort) => efforts.includes(effort)) ?? defaultEffort ?? 'low';
}
