import type { CatalogModel } from '../../../common/records/catalog-model.ts';

/** An available model of the strong tier that every account of its provider serves. The id is "<provider>:<model>". */
export function aModel(id: string, fields: Partial<CatalogModel> = {}): CatalogModel {
  const [provider, model] = [id.slice(0, id.indexOf(':')), id.slice(id.indexOf(':') + 1)];
  const plain = { efforts: [], caps: {}, strengths: {}, available: true, accounts: [] };
  return { id, provider, model, name: model, engine: 'compatible', tier: 'strong', ...plain, ...fields };
}
