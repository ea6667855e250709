import type { CatalogModel } from '../../../common/records/catalog-model.ts';

/** The one list of models that the router and the tools choose from. */
export interface ModelCatalog {
  list(): CatalogModel[];
  /** By id, or by "<provider>:<model>". */
  get(id: string): CatalogModel | undefined;
  /** The model that an id or a loosely written name means best. */
  findModel(name: string): Pick<CatalogModel, 'name'> | undefined;
  status(): { models: number; available: number; refreshedAt?: number };
  refresh(options?: { force?: boolean }): Promise<void>;
  /** Runs the work that changes of accounts and settings have scheduled. */
  flush(): Promise<void>;
  start(): void;
  stop(): void;
}
