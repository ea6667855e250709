import { dropUndefined } from '../../../common/columns.ts';
import { billingClass } from '../../../common/models/accounts/billing-class.ts';
import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import type { CostBasis } from '../../../common/records/run-cost.ts';
import type { ModelPrior } from '../catalog/priors/read-priors.ts';
import { cachedTokens } from '../http/usage-tally.ts';

interface UsagePrice {
  basis: CostBasis;
  /** What is billed. */
  usd?: number;
  /** What a plan's use would have cost with a key. */
  notionalUsd?: number;
}

interface Priced {
  account: Account;
  usage: TokenUsage;
  model?: Pick<CatalogModel, 'price'>;
  prior?: ModelPrior;
}

export function priceUsage(priced: Priced): UsagePrice {
  const billing = billingClass(priced.account);
  if (billing === 'free') return { basis: 'free' };
  const cost = costOf(priced);
  if (billing === 'plan') return dropUndefined({ basis: 'plan', notionalUsd: cost?.usd });
  return cost ?? { basis: 'unpriced', usd: 0 };
}

/** The input tokens include the cached ones, which cost the full price where no other is known. */
function costOf({ usage, model, prior }: Priced): UsagePrice | undefined {
  const { costUsd = Number.NaN, inputTokens, outputTokens, cacheWriteTokens: written = 0 } = usage;
  if (Number.isFinite(costUsd) && costUsd >= 0) return { basis: 'reported', usd: costUsd };
  const known = prior?.priceInputPerM !== undefined && prior.priceOutputPerM !== undefined ? prior : undefined;
  const input = known?.priceInputPerM ?? model?.price?.inputPerM;
  const output = known?.priceOutputPerM ?? model?.price?.outputPerM;
  if (input === undefined || output === undefined) return undefined;
  const cached = cachedTokens(usage);
  const perMillion =
    Math.max(0, inputTokens - cached - written) * input +
    cached * (known?.priceCachedInputPerM ?? input) +
    written * (known?.priceCacheWritePerM ?? input) +
    outputTokens * output;
  return { basis: known ? 'priors' : 'list', usd: Math.round(perMillion * 1000) / 1e9 };
}
