import { expect, onTestFinished, test } from 'vitest';
import { mebibyte } from '../../../common/sizes.ts';
import { testModelServer } from '../../../tests/support/test-model-server.ts';
import type { ModelRequestInit } from '../../models/http/stream-fetch.ts';
import { streamFetch } from '../../models/http/stream-fetch.ts';
import { McpAddresses } from './mcp-addresses.ts';

/** A route, bound to a hub that answers every request with `status`. */
async function boundRoute(status = 200) {
  const hub = await testModelServer();
  hub.intercept = () => ({ status, body: { from: 'hub' }, headers: { 'mcp-session-id': 's', 'set-cookie': 'a' } });
  const addresses = new McpAddresses();
  onTestFinished(() => addresses.close());
  const { key, url } = await addresses.endpoint();
  const lease = { url: hub.baseUrl, token: 'of-the-run' };
  addresses.bind(key, lease);
  const post = (init: ModelRequestInit = {}, tail = '') =>
    streamFetch(url + tail, { method: 'POST', body: '{}', ...init });
  return { hub, addresses, key, lease, post };
}

test('a request reaches the hub with the run’s token, and only while the run lasts', async () => {
  const { hub, addresses, key, lease, post } = await boundRoute();
  const answer = await post({ headers: { authorization: 'Bearer mine', cookie: 'b' }, body: 'x'.repeat(4 * mebibyte) });
  expect([await answer.json(), answer.headers.get('mcp-session-id'), answer.headers.get('set-cookie')]).toEqual([
    { from: 'hub' },
    's',
    null,
  ]);
  expect([hub.traffic[0]?.key, hub.traffic[0]?.headers.cookie]).toEqual(['of-the-run', undefined]);
  addresses.unbind(key, lease);
  expect((await post()).status).toBe(401);
});

test.each([
  ['a page’s request', { headers: { origin: 'null' } }, '', 403],
  ['a GET, whatever its key', { method: 'GET', body: undefined }, 'x', 405],
  ['a second segment', {}, '/x', 401],
  ['one byte too many', { body: 'x'.repeat(4 * mebibyte + 1) }, '', 413],
  ['the hub’s redirect', {}, '', 502],
])('%s is refused', async (_, init, tail, status) => {
  expect((await (await boundRoute(307)).post(init, tail)).status).toBe(status);
});
