import { errorText } from '../../../common/errors.ts';
import { isPlainObject } from '../../../common/json.ts';
import { modelKey } from '../../../common/models/model-family.ts';
import type { ListPrice } from '../../../common/records/catalog-model.ts';
import type { KvStore } from '../../storage/kv-store.ts';
import { type FeedServices, type FeedTimes, fetchFeed, isFeedDue } from './daily-feed.ts';

const place = ['prices', 'openrouter'] as const;
const maxItems = 3000;
const maxDirectoryLength = 30_000_000;

/** Input and output price, by `modelSlug`. */
type PriceTable = Record<string, [number, number]>;
type StoredPrices = FeedTimes & { prices?: PriceTable };

export type ListPrices = ReadonlyMap<string, ListPrice>;

/** A blend of 20 dollars a million tokens, or more, is 1. */
export function priceRelCost(inputPerM: number, outputPerM: number): number {
  return Math.round(Math.min(1, (3 * inputPerM + outputPerM) / 4 / 20) * 1000) / 1000;
}

export function readPrice(value: unknown): number | undefined {
  return typeof value === 'number' && value >= 0 && value <= 10_000 ? value : undefined;
}

/** The same for "anthropic/claude-opus-4.5" and "claude-opus-4-5". */
export function modelSlug(model: string): string {
  return modelKey(model)
    .trim()
    .replace(/[._:\s]+/g, '-');
}

export function listPrices(kv: KvStore): ListPrices {
  const prices = Object.entries(kv.get<StoredPrices>(...place)?.prices ?? {});
  return new Map(prices.map(([slug, [inputPerM, outputPerM]]) => [slug, { inputPerM, outputPerM }]));
}

/** Fetches the public model directory when it is due, and says whether the prices changed. Never fails. */
export async function refreshListPrices(
  { kv, clock, log, outside }: FeedServices,
  stop: AbortSignal,
): Promise<boolean> {
  const stored = kv.get<StoredPrices>(...place);
  if (!isFeedDue(stored, clock.now())) return false;
  try {
    const prices = pricesIn(await fetchFeed(outside.addresses.modelDirectory, maxDirectoryLength, stop));
    if (prices.size === 0) throw new Error('no prices in the answer');
    const table = Object.fromEntries(prices);
    kv.set(...place, { at: clock.now(), prices: table }, clock.now());
    log.info('model list prices refreshed', { models: prices.size });
    return JSON.stringify(table) !== JSON.stringify(stored?.prices);
  } catch (error) {
    if (stop.aborted) return false;
    log.warn('model list prices skipped', { error: errorText(error) });
    kv.set(...place, { at: stored?.at ?? 0, tried: clock.now(), prices: stored?.prices ?? {} }, clock.now());
    return false;
  }
}

function pricesIn(directory: unknown): Map<string, [number, number]> {
  const items: unknown[] = isPlainObject(directory) && Array.isArray(directory.data) ? directory.data : [];
  const prices = new Map<string, [number, number]>();
  for (const { id, pricing } of items.slice(0, maxItems).filter(isPlainObject)) {
    if (typeof id !== 'string' || !id.trim() || id.length > 200 || !isPlainObject(pricing)) continue;
    const [input, output] = [perMillion(pricing.prompt), perMillion(pricing.completion)];
    const slug = modelSlug(id);
    if (input !== undefined && output !== undefined && !prices.has(slug)) prices.set(slug, [input, output]);
  }
  return prices;
}

function perMillion(perToken: unknown): number | undefined {
  const price = typeof perToken === 'string' && perToken.trim() ? Number(perToken) : perToken;
  return typeof price === 'number' && price >= 0 ? readPrice(Math.round(price * 1e10) / 1e4) : undefined;
}
