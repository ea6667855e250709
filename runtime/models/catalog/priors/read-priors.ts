import { clamp } from '../../../../common/clamp.ts';
import { eachField } from '../../../../common/columns.ts';
import { asObject, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { type Effort, normalizeEffort, normalizeEfforts } from '../../../../common/models/effort-levels.ts';
import { isModelTier, type ModelTier } from '../../../../common/models/model-tiers.ts';
import type { ModelCaps } from '../../../../common/records/catalog-model.ts';
import { priceRelCost, readPrice } from '../prices.ts';

/** What we know of the models whose names fit `match`. Prices are US dollars per million tokens. */
export interface ModelPrior {
  /** "*" stands for any run of characters. */
  match: string;
  name?: string;
  tier?: ModelTier;
  relCost?: number;
  caps?: ModelCaps;
  efforts?: Effort[];
  defaultEffort?: Effort;
  strengths?: Record<string, number>;
  note?: string;
  smarts?: number;
  priceInputPerM?: number;
  priceOutputPerM?: number;
  priceCachedInputPerM?: number;
  priceCacheWritePerM?: number;
}

export interface PriorsData {
  version: string;
  categories: JsonObject;
  /** The first match wins. */
  models: ModelPrior[];
  /** By `priorsNameKey`. */
  aaIndex: Record<string, number>;
}

/** Takes what is usable of a `model-priors.json`, and drops the rest. */
export function readPriors(value: unknown): PriorsData {
  const { version, categories, models, aaIndex } = asObject(value);
  return {
    version: typeof version === 'string' ? version : 'unknown',
    categories: asObject(categories),
    models: Array.isArray(models) ? models.flatMap((entry) => readPrior(entry) ?? []) : [],
    aaIndex: Object.fromEntries(
      numbersOf(aaIndex)
        .filter(([key, score]) => /^[a-z0-9]{1,80}$/.test(key) && score > 0 && score <= 100)
        .map(([key, score]) => [key, Math.round(score * 10) / 10]),
    ),
  };
}

function readPrior(entry: unknown): ModelPrior | undefined {
  if (!isPlainObject(entry) || typeof entry.match !== 'string' || !entry.match) return undefined;
  const [input, output] = [readPrice(entry.priceInputPerM), readPrice(entry.priceOutputPerM)];
  const costByPrice = input === undefined || output === undefined ? undefined : priceRelCost(input, output);
  const smarts = clamped(entry.smarts, 0, 100);
  return eachField<ModelPrior>({
    match: entry.match,
    name: typeof entry.name === 'string' ? entry.name : undefined,
    tier: isModelTier(entry.tier) ? entry.tier : undefined,
    relCost: clamped(entry.relCost, 0, 1) ?? costByPrice,
    caps: isPlainObject(entry.caps) ? entry.caps : undefined,
    efforts: Array.isArray(entry.efforts) ? normalizeEfforts(entry.efforts) : undefined,
    defaultEffort: normalizeEffort(entry.defaultEffort),
    strengths: isPlainObject(entry.strengths)
      ? Object.fromEntries(numbersOf(entry.strengths).map(([key, value]) => [key, clamp(value, -1, 1)]))
      : undefined,
    note: typeof entry.note === 'string' ? entry.note : undefined,
    smarts: smarts === undefined ? undefined : Math.round(smarts),
    priceInputPerM: input,
    priceOutputPerM: output,
    priceCachedInputPerM: readPrice(entry.priceCachedInputPerM),
    priceCacheWritePerM: readPrice(entry.priceCacheWritePerM),
  });
}

function clamped(value: unknown, min: number, max: number): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? clamp(value, min, max) : undefined;
}

function numbersOf(table: unknown): [string, number][] {
  const entries = isPlainObject(table) ? Object.entries(table) : [];
  return entries.filter((entry): entry is [string, number] => Number.isFinite(entry[1]));
}
