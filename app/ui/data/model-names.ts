import { toldApart } from '../../../common/named.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { accountList, modelOf } from './models.ts';

/** What it is reached by: a connection has the name that the person gave it. */
export function modelSource(id: string): string | undefined {
  const model = modelOf(id);
  return accountList.value.find((account) => model?.id.startsWith(`${account.id}:`))?.label ?? model?.source;
}

/** By id: what to call models that stand together. Several accounts may have the same one, and not all cost the same. */
export function modelNames(models: readonly CatalogModel[]): Map<string, string> {
  const names = toldApart(models, ({ name }) => name, [({ id }) => modelSource(id), ({ id }) => id]);
  return new Map(models.map(({ id, name }, index) => [id, names[index] ?? name]));
}
