import { expect, test } from 'vitest';
import { anAccount } from '../accounts/account.test-support.ts';
import { priceUsage } from './price-usage.ts';

const usage = { inputTokens: 1_000_000, outputTokens: 100_000, cacheReadTokens: 600_000, cacheWriteTokens: 200_000 };
const prior = {
  match: '',
  priceInputPerM: 3,
  priceOutputPerM: 15,
  priceCachedInputPerM: 0.3,
  priceCacheWritePerM: 3.75,
};
const model = { price: { inputPerM: 1, outputPerM: 10, source: 'feed' } } as const;

test.each([
  ['local', { usage, prior }, { basis: 'free' }],
  ['cli', { usage, prior }, { basis: 'plan', notionalUsd: 3.03 }],
  ['api_key', { usage: { ...usage, costUsd: 0 }, prior }, { basis: 'reported', usd: 0 }],
  ['api_key', { usage, prior, model }, { basis: 'priors', usd: 3.03 }],
  ['api_key', { usage, model }, { basis: 'list', usd: 2 }],
  ['api_key', { usage }, { basis: 'unpriced', usd: 0 }],
] as const)('%s, case %#', (auth, known, price) => {
  expect(priceUsage({ account: anAccount({ provider: 'anthropic', auth }), ...known })).toEqual(price);
});
