import { engineKindOf } from '../../../common/models/providers.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { familiesOf } from './catalog-order.ts';

export type ModelOrder = (a: CatalogModel, b: CatalogModel) => number;

/** Models with the same `accountsKey` are served by the same accounts. */
export interface IndexedModel {
  model: CatalogModel;
  accountsKey: string;
}

export function accountsKeyOf({ provider, accounts, refused = {} }: CatalogModel): string {
  return [provider, ...accounts, ...Object.keys(refused).map((id) => `-${id}`)].join(' ');
}

function squashName(name: string): string {
  return name.toLowerCase().replace(/[\s_-]+/g, '');
}

/** The ways in which a name can mean a model, most exact first. `bare`: the key says nothing of the provider. */
const matchers: { keyOf(model: CatalogModel): string; squashed?: true; bare?: true }[] = [
  { keyOf: ({ id }) => id },
  { keyOf: ({ provider, model }) => `${provider}:${model}` },
  { keyOf: ({ id }) => id, squashed: true },
  { keyOf: ({ model }) => model, squashed: true, bare: true },
  { keyOf: ({ name }) => name, squashed: true, bare: true },
];

/** One state of the catalog, with all that can be worked out ahead of a route. It never changes. */
export class CatalogIndex {
  /** Each family as its generations, newest first. */
  readonly families: IndexedModel[][][];
  readonly available: readonly CatalogModel[];
  readonly #byKey: Map<string, CatalogModel[]>[];
  readonly #successors = new Map<CatalogModel, CatalogModel[][]>();

  constructor(readonly models: readonly CatalogModel[]) {
    this.available = models.filter(({ available }) => available);
    this.#byKey = matchers.map(({ keyOf, squashed }) => {
      const byKey = new Map<string, CatalogModel[]>();
      for (const model of models) {
        const key = squashed ? squashName(keyOf(model)) : keyOf(model);
        byKey.set(key, [...(byKey.get(key) ?? []), model]);
      }
      return byKey;
    });

    // Equal keys are made one string, which a map finds without comparing their text.
    const keys = new Map(models.map(accountsKeyOf).map((key) => [key, key]));
    this.families = familiesOf(models).map((family) =>
      family.map((generation, age) => {
        const newer = family.slice(0, age);
        for (const model of generation) this.#successors.set(model, newer);
        return generation.map((model) => ({ model, accountsKey: keys.get(accountsKeyOf(model)) ?? '' }));
      }),
    );
  }

  /** By id, or else by "<provider>:<model>". */
  get(id: string): CatalogModel | undefined {
    return (this.#byKey[0]?.get(id) ?? this.#byKey[1]?.get(id))?.[0];
  }

  /** The newer members of a model's family. */
  successorsOf(model: CatalogModel): CatalogModel[] {
    return this.#successors.get(model)?.flat() ?? [];
  }

  /** Every model that a loosely written name can mean, the likeliest first. */
  matchModels(name: string, order: ModelOrder = () => 0): CatalogModel[] {
    const namesProvider = name.includes(':') && engineKindOf(name.slice(0, name.indexOf(':'))) !== undefined;
    const matches = matchers.flatMap(({ squashed, bare }, place) => {
      const found = bare && namesProvider ? [] : (this.#byKey[place]?.get(squashed ? squashName(name) : name) ?? []);
      return found.toSorted((a, b) => Number(b.available) - Number(a.available) || order(a, b));
    });
    return [...new Set(matches)];
  }

  findModel(name: string, order?: ModelOrder): CatalogModel | undefined {
    return this.#byKey[0]?.get(name)?.[0] ?? this.matchModels(name, order)[0];
  }

  /** An available model, or the words for an agent on why there is none. */
  resolveModel(name: string, order?: ModelOrder): CatalogModel | string {
    const model = this.findModel(name, order);
    if (model) return model.available ? model : `${model.name} has no usable account right now.`;
    const known = this.available.slice(0, 12).map(({ id }) => id);
    const more = this.available.length - known.length;
    const rest = more > 0 ? ` and ${more} more in models.list` : '';
    return `Unknown model "${name}". Known: ${known.join(', ') || 'none'}${rest}.`;
  }
}
