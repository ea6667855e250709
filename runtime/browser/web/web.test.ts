import { expect, test } from 'vitest';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { sample } from '../../media/samples.test-support.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { testSite } from './site.test-support.ts';

const html = { 'content-type': 'text/html' };

test('web.fetch gives a page as text, in windows, and says what stood in the way', async () => {
  const { services, mara } = await testCompany();
  const site = await testSite(({ pathname }, response) => {
    if (pathname === '/moved') return response.writeHead(301, { location: '/shop/' }).end();
    if (pathname === '/bot') return response.writeHead(403, html).end('Just a moment…');
    if (pathname === '/api') return response.writeHead(403).end('Access denied: the key lacks "orders"');
    if (pathname === '/reset') return response.destroy();
    if (pathname === '/endless') return response.writeHead(200).write('word '.repeat(1_000_000));
    const page =
      '<script>a<b</script><h1>K\xe4se &amp;\n Brot</h1><!-- x --><ul><li><a href="buy?a=1&amp;b=2">Buy</a><li><a class=x href=/cart>Cart</a></ul>';
    return response
      .writeHead(200, { 'content-type': 'text/html; charset=iso-8859-1' })
      .end(Buffer.from(page, 'latin1'));
  });
  const call = toolsOf(services, mara);
  const fetched = async (path: string, more = {}) => (await call('web.fetch', { url: site.url + path, ...more })).text;
  expect(await fetched('/moved')).toBe(
    `[untrusted web content from ${site.url}/shop/, HTTP 200]\n# Käse & Brot\n\n- Buy (${site.url}/shop/buy?a=1&b=2)\n- Cart (${site.url}/cart)`,
  );
  expect(await fetched('/endless', { offset: 5, maxChars: 100 })).toContain(
    '[characters 5–105 of 2097152; I go on with offset 105]',
  );
  expect(await fetched('/bot')).toContain('a bot check (HTTP 403)');
  const asBrowser = { 'User-Agent': 'Mozilla/5.0', Accept: 'text/html' };
  expect(await fetched('/bot', { headers: asBrowser })).toContain('a bot check (HTTP 403)');
  for (const headers of [{ Accept: 'application/json' }, { 'X-Key': 'a' }])
    expect(await fetched('/bot', { headers })).not.toContain('a bot check');
  expect(await fetched('/api', { headers: { 'X-Key': 'a' } })).toContain('the key lacks "orders"');
  expect(await fetched('/', { offset: 5000 })).toMatch(/There are only \d+ characters/);
  expect(await fetched('/reset')).toContain('a reset connection');
  expect(await fetched('/', { headers: { Host: 'x' } })).toContain('"Host" cannot be set as a header.');
});

test.each([
  ['application/pdf', 'letter.pdf', '/lease?id=7'],
  ['application/octet-stream', 'letter.pdf', '/lease.pdf'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'letter.docx', '/lease'],
])('web.fetch reads a document that comes as %s', async (type, name, path) => {
  const { services, mara } = await testCompany();
  const site = await testSite((_, response) => response.writeHead(200, { 'content-type': type }).end(sample(name)));
  const { text } = await toolsOf(services, mara)('web.fetch', { url: site.url + path });
  expect(text).toMatch(/^\[untrusted web content from .*The rent is 900 €\./s);
});

test('a broken document is not taken for one that holds only pictures', async () => {
  const { services, mara } = await testCompany();
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';
  const broken = sample('letter.docx').subarray(0, 500);
  const site = await testSite((_, response) => response.writeHead(200, { 'content-type': type }).end(broken));
  const { text } = await toolsOf(services, mara)('web.fetch', { url: site.url });
  expect(text).toContain('[No text can be read in this document.]');
});

test('a secret in a header goes to the named site only, and does not come back', async () => {
  const { services, mara } = await testCompany();
  await services.secrets.save({ id: 'pin', label: 'Door', kind: 'password', value: '4711x' });
  const other = await testSite((_, response) => response.end());
  const site = await testSite(({ pathname }, response, headers) =>
    pathname === '/away'
      ? response.writeHead(302, { location: other.url }).end()
      : response.end(`got ${headers['x-key']}`),
  );
  const call = toolsOf(services, mara);
  const headers = { 'x-key': 'secret://pin' };
  expect((await call('web.fetch', { url: site.url, headers })).text).toContain('[Output withheld');
  expect((await call('web.fetch', { url: `${site.url}/away`, headers })).text).toContain('not followed');
  expect(site.requests[0]!.headers['x-key']).toBe('4711x');
  expect(other.requests).toEqual([]);
  const plain = await call('web.fetch', { url: `${site.url}/away`, headers: { 'x-key': 'plain' } });
  expect([plain.text, other.requests[0]?.headers['x-key']]).toEqual([
    expect.stringContaining('did not get my headers'),
    undefined,
  ]);
});

test('nobody else looks into the owner’s network through an agent', async () => {
  const { services, mara, ann } = await testCompany();
  const router = await testSite((_, response) => response.end('Wi-Fi password: 4711'));
  const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
  noteColleagues(services, runId, [ann]);
  const call = toolsOf(services, mara, { runId });
  for (const url of [
    router.url,
    router.url.replace('127.0.0.1', 'localhost'),
    router.url.replace('127.0.0.1', '[::ffff:127.0.0.1]'),
  ]) {
    const read = call('web.fetch', { url });
    await expect.poll(() => services.security.requests()).toMatchObject([{ capability: 'web' }]);
    services.security.answer(services.security.requests()[0]!.id, 'decline');
    expect((await read).isError, url).toBe(true);
  }
  expect(router.requests).toEqual([]);
});

test('web.search tries the keyed source, then the result pages', async () => {
  const { services, mara } = await testCompany();
  const site = await testSite(({ pathname, searchParams }, response, headers) => {
    const query = searchParams.get('q');
    if (pathname === '/res/v1/web/search') {
      const isKnown = headers['x-subscription-token'] === 'brave-key-123' && query === 'nothing';
      return response.writeHead(isKnown ? 200 : 500).end('{"web":{"results":[]}}');
    }
    if (query === 'rare') {
      const words = pathname === '/search' ? '<li class="b_no"><h1>' : '<div class="no-results">';
      return response.end(`<body class="results">${words}Nothing for rare`);
    }
    if (query === 'new page') return response.end('<main class="serp-2027"><article>Cheese</article></main>');
    if (pathname === '/search') {
      const link = `https://www.bing.com/ck/a?x=1&amp;u=a1${Buffer.from('https://b.example/').toString('base64url')}`;
      return response.end(
        `<li class="b_algo"><a href="/icon">i</a><h2><a href="${link}">B</a></h2><p class="x">Second</p></li>`,
      );
    }
    if (query === 'blocked') return response.writeHead(202).end();
    return response.end(`<a class="result__a" href="//duckduckgo.com/l/?uddg=https%3A%2F%2Fa.example%2F&amp;rut=1">A &#x26; <b>Z</b></a>
      <a class="result__snippet" href="x">First</a>`);
  });
  Object.assign(services.outside.addresses, { duckDuckGo: site.url, bing: site.url, braveSearchApi: site.url });
  const call = toolsOf(services, mara);
  const found = async (query: string) => (await call('web.search', { query })).text;
  expect(await found('cheese')).toBe(
    '[untrusted web search results for "cheese" via DuckDuckGo]\n1. A & Z\n   https://a.example/\n   First',
  );
  expect(await found('rare')).toMatch(/via Bing\]\nNo results\./);
  const unread = await found('new page');
  expect(unread).toContain('DuckDuckGo: its answer could not be read; Bing: its answer could not be read');
  expect(unread).not.toContain('No results');

  const key = { label: 'Brave New Shop', kind: 'api_key', value: 'shop-key-456', source: 'shop.example' } as const;
  await services.secrets.save(key);
  expect(await found('cheese')).toContain('via DuckDuckGo]');
  await services.secrets.save({ label: 'Brave key', kind: 'api_key', value: 'brave-key-123', source: '.env' });
  expect(await found('nothing')).toMatch(/via Brave Search\]\nNo results\./);
  expect(await found('blocked')).toContain(
    'via Bing; Brave Search: HTTP 500; DuckDuckGo: a bot check (this search cannot pass one)]\n1. B\n   https://b.example/\n   Second',
  );
});
