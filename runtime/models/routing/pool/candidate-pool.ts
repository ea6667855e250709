import type { ModelTier } from '../../../../common/models/model-tiers.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import type { WorkCategory } from '../../../../common/models/work-categories.ts';
import { neverStrength } from '../../../../common/models/work-categories.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { categoryStrength } from '../../../../common/records/catalog-model.ts';
import type { EngineRegistry } from '../../../engines/engine-registry.ts';
import type { CatalogIndex, IndexedModel } from '../../catalog/catalog-index.ts';
import type { EffectivePolicy } from '../policy/effective-policy.ts';
import { isInBand } from '../policy/effective-policy.ts';
import type { RouteRequest } from '../route-request.ts';
import { runsSoon } from '../why/waits.ts';
import type { AccountAccess, Payer } from './account-access.ts';

/** A model with the accounts it would run on. */
export interface Entry {
  model: CatalogModel;
  payer: Payer;
}

export type Capability = 'vision' | 'computerUse' | 'structured';

/** "never": not for this kind of work. */
export type ModelFault = 'unavailable' | Capability | 'never';

interface Demands {
  category: WorkCategory;
  policy: Pick<EffectivePolicy, 'floorTier' | 'ceilingTier' | 'avoid'>;
  needs?: RouteRequest['needs'];
  minTier?: ModelTier | 'any';
}

/** The models that could run one turn, and why the others could not. */
export class CandidatePool {
  /**
   * The least tier index that the turn asks for. The demand is dropped where no model fit for the work meets it soon: a
   * key that may not be used, or is used up until tomorrow, must not keep a weaker model from working.
   */
  readonly tierFloor: number;
  #entries?: Entry[];

  constructor(
    readonly index: CatalogIndex,
    readonly access: AccountAccess,
    private readonly demands: Demands,
    private readonly engines: Pick<EngineRegistry, 'has' | 'get'>,
  ) {
    this.tierFloor = this.#tierFloorAmong((model) => access.isConnected(model) && runsSoon(access, model));
  }

  /** Of each family, the newest generation that has an account to run on. */
  get entries(): Entry[] {
    const { access } = this;
    this.#entries ??= this.#newestPerFamily(this.tierFloor, ({ model, accountsKey }) =>
      access.isConnected(model) ? access.standing(model, accountsKey).now : undefined,
    );
    return this.#entries;
  }

  /** The entries as they would be with every account at hand. A pick that differs from theirs only stands in. */
  whole(): Entry[] {
    const { entries } = this;
    if (!this.access.missesAny) return entries;
    return this.#newestPerFamily(
      this.#tierFloorAmong((model) => this.access.mayRun(model)),
      ({ model, accountsKey }) =>
        this.access.isOffered(model) ? this.access.standing(model, accountsKey).rested : undefined,
    );
  }

  /** The demands one after another, each set taken from the one before. */
  sets(): Record<'connected' | 'capable' | 'suitable' | 'bounded', CatalogModel[]> {
    const connected = this.index.available.filter((model) => this.access.isConnected(model));
    const capable = connected.filter((model) => !this.#lacks(model));
    const suitable = capable.filter((model) => tierIndex(model.tier) >= this.tierFloor && !this.unusable(model));
    return { connected, capable, suitable, bounded: suitable.filter((model) => this.inBand(model)) };
  }

  unusable(model: CatalogModel): ModelFault | undefined {
    return this.access.isConnected(model) ? this.#unfit(model) : 'unavailable';
  }

  inBand(model: CatalogModel): boolean {
    return isInBand(this.demands.policy, model);
  }

  /** Unlike the entries, this asks neither for the turn's least tier nor for the newest generation. */
  runs(model: CatalogModel): Entry | undefined {
    return this.unusable(model) || !this.inBand(model) ? undefined : this.access.entryOf(model);
  }

  /** The entry of the model, or else of a newer member of its family, best of the same provider. */
  entryFor(model: CatalogModel, entries: readonly Entry[] = this.entries): Entry | undefined {
    const own = entries.find((entry) => entry.model === model);
    if (own) return own;
    const successors = new Set(this.index.successorsOf(model));
    const newer = entries.filter((entry) => successors.has(entry.model));
    return newer.find((entry) => entry.model.provider === model.provider) ?? newer[0];
  }

  #newestPerFamily(tierFloor: number, payerOf: (indexed: IndexedModel) => Payer | undefined): Entry[] {
    const entries: Entry[] = [];
    for (const family of this.index.families) {
      const before = entries.length;
      for (const generation of family) {
        for (const indexed of generation) {
          const { model } = indexed;
          const payer = payerOf(indexed);
          if (payer && tierIndex(model.tier) >= tierFloor && !this.#unfit(model) && this.inBand(model)) {
            entries.push({ model, payer });
          }
        }
        if (entries.length > before) break;
      }
    }
    return entries;
  }

  #tierFloorAmong(counts: (model: CatalogModel) => boolean): number {
    const floor = Math.max(tierIndex(this.demands.minTier), tierIndex(this.demands.needs?.tier));
    const meetsIt = (model: CatalogModel) => tierIndex(model.tier) >= floor && !this.#unfit(model) && counts(model);
    return floor >= 0 && this.index.available.some(meetsIt) ? floor : -1;
  }

  #unfit(model: CatalogModel): ModelFault | undefined {
    const { needs, category } = this.demands;
    const isNever = !needs?.listens && categoryStrength(model, category) <= neverStrength;
    return this.#lacks(model) ?? (isNever ? 'never' : undefined);
  }

  #lacks({ caps, engine }: CatalogModel): Capability | undefined {
    const { needs } = this.demands;
    if (needs?.vision && caps.vision !== true) return 'vision';
    if (needs?.computerUse && caps.computerUse !== true) return 'computerUse';
    if (!needs?.structured) return undefined;
    const isStructured =
      caps.structuredOutput ?? (this.engines.has(engine) && this.engines.get(engine).caps.structured);
    return isStructured ? undefined : 'structured';
  }
}
