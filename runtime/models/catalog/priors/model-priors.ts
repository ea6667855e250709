import { join } from 'node:path';
import { dropUndefined } from '../../../../common/columns.ts';
import {
  compareModelVersions,
  type ModelFamily,
  modelFamily,
  modelKey,
} from '../../../../common/models/model-family.ts';
import { globMatcher } from '../../../../common/text/glob-matcher.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import { guarded, type Log } from '../../../../machine/log/log.ts';
import { type ModelPrior, type PriorsData, readPriors } from './read-priors.ts';

/** Providers list names, not what models are good at. This is our own knowledge of them. */
export class ModelPriors {
  #data!: PriorsData;
  #matchers!: { prior: ModelPrior; fits(name: string): boolean }[];
  #newest!: Map<string, { prior: ModelPrior; version: number[] }>;

  constructor(data: PriorsData = { version: 'none', categories: {}, models: [], aaIndex: {} }) {
    this.#use(data);
  }

  /** Without a readable file every model gets the default tier and no strengths. */
  static shipped(resourcesDir: string, log: Log): ModelPriors {
    const read = () => readPriors(JSON.parse(readFileSync(join(resourcesDir, 'model-priors.json'), 'utf8')));
    return new ModelPriors(guarded(log, 'model priors not loaded', read));
  }

  get version(): string {
    return this.#data.version;
  }

  priorFor(provider: string, model: string): ModelPrior | undefined {
    return (
      this.forModel(model, `${provider}:${model}`) ??
      (model.includes('/') ? this.forModel(modelKey(model)) : undefined) ??
      this.forNewer(model)
    );
  }

  forModel(...names: string[]): ModelPrior | undefined {
    const lowerCase = names.map((name) => name.toLowerCase());
    return this.#matchers.find(({ fits }) => lowerCase.some(fits))?.prior;
  }

  /** A model newer than every known member of its family is like the newest of them, but for name and price. */
  forNewer(model: string): ModelPrior | undefined {
    const { family, version } = familyKey(model);
    const newest = this.#newest.get(family);
    if (!newest || compareModelVersions(version, newest.version) <= 0) return undefined;
    const { match, tier, relCost, caps, efforts, defaultEffort, strengths, smarts } = newest.prior;
    const isPriced = newest.prior.priceInputPerM !== undefined || newest.prior.priceOutputPerM !== undefined;
    const likeness = { match, tier, caps, efforts, defaultEffort, strengths, smarts };
    return dropUndefined({ ...likeness, relCost: isPriced ? undefined : relCost });
  }

  aaIndexOf(model: string): number | undefined {
    const key = priorsNameKey(model);
    return Object.hasOwn(this.#data.aaIndex, key) ? this.#data.aaIndex[key] : undefined;
  }

  /** Replaces the data; an entry keeps the fields that its successor lacks. Says whether anything changed. */
  adopt(other: PriorsData): boolean {
    const before = this.#data;
    const current = new Map(before.models.map((prior) => [prior.match, prior]));
    this.#use({ ...other, models: other.models.map((prior) => ({ ...current.get(prior.match), ...prior })) });
    return JSON.stringify(this.#data) !== JSON.stringify(before);
  }

  #use(data: PriorsData): void {
    this.#data = data;
    this.#matchers = data.models.map((prior) => ({ prior, fits: globMatcher(prior.match.toLowerCase()) }));
    this.#newest = new Map();
    for (const prior of data.models) {
      const name = prior.match.replace(/\*$/, '');
      const { family, version } = familyKey(name);
      if (/[*:]/.test(name) || version.length === 0) continue;
      const known = this.#newest.get(family);
      if (!known || compareModelVersions(version, known.version) > 0) this.#newest.set(family, { prior, version });
    }
  }
}

const trailingWord =
  /^(?:max|maximum|xhigh|high|medium|low|minimal|none|fallback|reasoning|non|thinking|adaptive|with|default|\d{4,})$/;

/** A family without its context sizes: the "1m" edition of a model is the same model. */
function familyKey(name: string): ModelFamily {
  const { family, version } = modelFamily(name);
  const parts = family.split('-').filter((part) => !/^\d+[km]$/.test(part));
  return { family: parts.join('-'), version };
}

/** The key of a model in the index of quality scores: "Model X 4.5 (Thinking)" is "modelx45". */
function priorsNameKey(name: string): string {
  const bare = modelKey(name).replace(/\([^)]*\)|\[[^\]]*\]/g, ' ');
  const words = bare.match(/[a-z0-9]+/g) ?? [];
  const last = words.findLastIndex((word) => !trailingWord.test(word));
  return words.slice(0, Math.max(last, 0) + 1).join('');
}
