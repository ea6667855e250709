import { compareModelVersions, modelFamily } from '../../../common/models/model-family.ts';
import { tierIndex } from '../../../common/models/model-tiers.ts';
import { isNonChatModel } from '../../../common/models/models-for-use.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { compareText } from '../../../common/text/compare-text.ts';

/** The models of one version of one family. */
type Generation = CatalogModel[];

/** Each family as its generations, newest first. */
export function familiesOf(models: readonly CatalogModel[]): Generation[][] {
  const families = new Map<string, { version: number[]; models: Generation }[]>();
  for (const model of models) {
    const { family, version } = modelFamily(model.model);
    const generations = families.get(family) ?? [];
    families.set(family, generations);
    const same = generations.find((known) => compareModelVersions(known.version, version) === 0);
    if (same) same.models.push(model);
    else generations.push({ version, models: [model] });
  }
  return [...families.values()].map((generations) =>
    generations.sort((a, b) => compareModelVersions(b.version, a.version)).map(({ models }) => models),
  );
}

/** The newest of each family, smartest first; then the older ones, which name their successor; then special models. */
export function catalogOrder(models: readonly CatalogModel[]): CatalogModel[] {
  const compareNames = new Intl.Collator('en', { sensitivity: 'base' }).compare;
  const byName = (a: CatalogModel, b: CatalogModel) =>
    compareText(a.provider, b.provider) || compareNames(a.name, b.name) || compareText(a.id, b.id);

  const families = familiesOf(models.filter((model) => !isNonChatModel(model)));
  const smartsOf = orderingSmarts(families);
  const byMerit = (a: CatalogModel, b: CatalogModel) =>
    smartsOf(b) - smartsOf(a) || tierIndex(b.tier) - tierIndex(a.tier) || byName(a, b);
  for (const generation of families.flat()) generation.sort(byMerit);

  const newest = families.flatMap(([generation = []]) => generation).sort(byMerit);
  const familyLedBy = new Map(families.map((family) => [family[0]?.[0], family]));
  const older = newest.flatMap((leader) => {
    const [generation = [], ...before] = familyLedBy.get(leader) ?? [];
    const successor = generation.find(({ available }) => available) ?? leader;
    return before.flat().map((model) => ({ ...model, newer: successor.id }));
  });
  return [...newest, ...older, ...models.filter(isNonChatModel).sort(byName)];
}

/** A model without a figure of its own borrows the best of its generation, else of its family. */
function orderingSmarts(families: Generation[][]): (model: CatalogModel) => number {
  const highest = (models: CatalogModel[]) => models.reduce((most, { smarts = -1 }) => Math.max(most, smarts), -1);
  const borrowed = new Map<CatalogModel, number>();
  for (const family of families) {
    const ofFamily = highest(family.flat());
    for (const generation of family) {
      const ofGeneration = highest(generation);
      for (const model of generation) borrowed.set(model, ofGeneration < 0 ? ofFamily : ofGeneration);
    }
  }
  return (model) => model.smarts ?? borrowed.get(model) ?? -1;
}
