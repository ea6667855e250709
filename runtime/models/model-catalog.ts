/** What the runtime needs of the model catalog so far. The catalog itself is not built yet. */
export interface ModelCatalog {
  /** The model that an id or a loosely written name means best. */
  findModel(name: string): { name: string } | undefined;
}
