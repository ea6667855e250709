import { errorText } from '../../../../common/errors.ts';
import type { KvStore } from '../../../storage/kv-store.ts';
import { type FeedServices, type FeedTimes, fetchFeed, isFeedDue } from '../daily-feed.ts';
import type { ModelPriors } from './model-priors.ts';
import { type PriorsData, readPriors } from './read-priors.ts';

const place = ['model-priors', 'feed'] as const;
const maxFeedLength = 2_000_000;

type StoredFeed = FeedTimes & { copy?: unknown };

export function adoptStoredPriors(kv: KvStore, priors: ModelPriors): void {
  const stored = datedPriors(kv.get<StoredFeed>(...place)?.copy);
  if (stored) adoptUnlessOlder(priors, stored);
}

/** Fetches the maker's copy when it is due, and says whether the priors changed. Never fails. */
export async function refreshModelPriors(
  { kv, clock, log, outside }: FeedServices,
  priors: ModelPriors,
  stop: AbortSignal,
): Promise<boolean> {
  const stored = kv.get<StoredFeed>(...place);
  if (!isFeedDue(stored, clock.now())) return false;
  try {
    const address = outside.addresses.modelPriors;
    if (!address) throw new Error('no address is set for the model priors feed (TAMSEL_MODEL_PRIORS)');
    const copy = await fetchFeed(address, maxFeedLength, stop);
    const fed = datedPriors(copy);
    if (!fed) throw new Error('no dated model priors in the answer');
    kv.set(...place, { at: clock.now(), copy }, clock.now());
    const changed = adoptUnlessOlder(priors, fed);
    log.info('model priors refreshed', { version: fed.version, models: fed.models.length, inUse: priors.version });
    return changed;
  } catch (error) {
    if (stop.aborted) return false;
    log.info('model priors skipped', { error: errorText(error) });
    kv.set(...place, { at: stored?.at ?? 0, tried: clock.now(), copy: stored?.copy }, clock.now());
    return false;
  }
}

function isDated(version: string): boolean {
  return /^\d{4}-\d\d-\d\d/.test(version);
}

function datedPriors(value: unknown): PriorsData | undefined {
  const data = readPriors(value);
  return isDated(data.version) && data.models.length > 0 ? data : undefined;
}

function adoptUnlessOlder(priors: ModelPriors, fed: PriorsData): boolean {
  return !(isDated(priors.version) && fed.version < priors.version) && priors.adopt(fed);
}
