import type { TokenUsage } from '../../../common/models/model-call-error.ts';

const cacheFields = ['cachedInputTokens', 'cacheReadTokens', 'cacheWriteTokens'] as const;

type CacheUsage = Pick<TokenUsage, (typeof cacheFields)[number]>;

/** The usage of one turn over all its requests. */
export class UsageTally {
  #tokens: TokenUsage = { inputTokens: 0, outputTokens: 0 };
  #costUsd = 0;
  #requests = 0;
  #priced = 0;

  add(usage: TokenUsage | undefined): void {
    this.#requests++;
    if (!usage) return;
    this.#tokens = {
      inputTokens: this.#tokens.inputTokens + usage.inputTokens,
      outputTokens: this.#tokens.outputTokens + usage.outputTokens,
      ...addCacheUsage(this.#tokens, usage),
    };
    const { costUsd = Number.NaN } = usage;
    if (!Number.isFinite(costUsd) || costUsd < 0) return;
    this.#costUsd += costUsd;
    this.#priced++;
  }

  /** Names a cost only when every request did: a part of the cost would pass for the whole. */
  result(): TokenUsage {
    const allPriced = this.#requests > 0 && this.#priced === this.#requests;
    return { ...this.#tokens, ...(allPriced && { costUsd: Math.round(this.#costUsd * 1e9) / 1e9 }) };
  }
}

/** A counter that neither has stays absent. */
function addCacheUsage(a: CacheUsage | undefined, b: CacheUsage | undefined, sign: 1 | -1 = 1): CacheUsage {
  const sum: CacheUsage = {};
  for (const field of cacheFields) {
    if (a?.[field] === undefined && b?.[field] === undefined) continue;
    sum[field] = Math.max(0, (a?.[field] ?? 0) + sign * (b?.[field] ?? 0));
  }
  return sum;
}

export function cachedTokens(usage: CacheUsage | undefined): number {
  return (usage?.cachedInputTokens ?? 0) + (usage?.cacheReadTokens ?? 0);
}
