import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { ModelCatalog } from './model-catalog.ts';
import { listPrices, refreshListPrices } from './prices.ts';
import { refreshModelPriors } from './priors/priors-feed.ts';

const running = new AbortController().signal;

/** Services whose two feeds answer with `feed.body`; without one, with a failure. */
async function withFeeds() {
  const feed: { body?: unknown; asked: number } = { asked: 0 };
  const server = createServer((_, response) => {
    feed.asked++;
    response.writeHead(feed.body ? 200 : 503, { connection: 'close' }).end(JSON.stringify(feed.body));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { feed, services: await testServices({}, { TAMSEL_MODEL_DIRECTORY: url, TAMSEL_MODEL_PRIORS: url }) };
}

test('list prices are fetched daily, after a failure in six hours, and outlast it', async () => {
  const { feed, services } = await withFeeds();
  const priced = (id: string, prompt: unknown) => ({ id, pricing: { prompt, completion: '0.000015' } });
  feed.body = { data: [priced('a/Big.1', '0.000003'), priced('b/big_1', 0), priced('auto', '-1'), priced('odd', '')] };
  expect(await refreshListPrices(services, running)).toBe(true);

  feed.body = undefined;
  const askedAfter = async (hours: number) => {
    services.clock.advance(hours * hourMs);
    await refreshListPrices(services, running);
    return feed.asked;
  };
  expect([await askedAfter(23), await askedAfter(1), await askedAfter(5), await askedAfter(1)]).toEqual([1, 2, 2, 3]);
  expect([...listPrices(services.kv)]).toEqual([['big-1', { inputPerM: 3, outputPerM: 15 }]]);
});

test('fed priors are adopted when dated, not older and of sane size, and again at the next start', async () => {
  const { feed, services } = await withFeeds();
  const { priors } = services.catalog;
  const adopts = (body: object) => {
    feed.body = { models: [{ match: 'gpt-5-mini*', smarts: 250 }], ...body };
    services.clock.advance(dayMs);
    return refreshModelPriors(services, priors, running);
  };
  for (const refused of [
    { version: 'new' },
    { version: '2001-01-01' },
    { version: '2099-01-01', pad: 'x'.repeat(2e6) },
  ]) {
    expect(await adopts(refused)).toBe(false);
  }
  expect(await adopts({ version: '2099-01-01', aaIndex: { gpt5mini: 87.26, Bad: 5 } })).toBe(true);

  for (const inUse of [priors, new ModelCatalog(services, { feeds: false }).priors]) {
    expect(inUse.forModel('gpt-5-mini')).toMatchObject({ smarts: 100, tier: 'small' });
    expect(inUse.forModel('gpt-5')).toBeUndefined();
    expect(inUse.aaIndexOf('openai/GPT-5 mini (Thinking) high')).toBe(87.3);
  }
});
