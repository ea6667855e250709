import { expect, test } from 'vitest';
import type { JsonObject } from '../../../../common/json.ts';
import { discover } from './discover.ts';

/** The web as far as these documents go. A number is the status of an answer without one. */
function webOf(documents: Record<string, JsonObject | number | string>) {
  const asked: string[] = [];
  const fetch = async (url: string) => {
    asked.push(url);
    const found = documents[url] ?? 404;
    if (typeof found === 'number') return new Response(null, { status: found });
    if (typeof found === 'string') return new Response(null, { status: 302, headers: { location: found } });
    return Response.json(found);
  };
  return { fetch, asked };
}

const app = 'https://a.example/mcp';
const atApp = 'https://a.example/.well-known/oauth-protected-resource';
const serverAt = (origin: string, facts: JsonObject = {}) => ({
  [`${origin}/.well-known/oauth-authorization-server`]: {
    issuer: origin,
    authorization_endpoint: `${origin}/authorize`,
    token_endpoint: `${origin}/token`,
    code_challenge_methods_supported: ['S256'],
    ...facts,
  },
});
const [own, other] = [serverAt('https://a.example'), serverAt('https://login.example')];
const sentTo = (...servers: string[]) => ({ [`${atApp}/mcp`]: { authorization_servers: servers } });

test.each([
  ['an app that is its own server', { ...own }, 'https://a.example'],
  ['details of the whole site', { [atApp]: { resource: 'https://a.example/' }, ...own }, 'https://a.example'],
  [
    'a server that works, after one that is gone',
    { ...sentTo('https://x.example', 'https://login.example'), ...other },
    'https://login.example',
  ],
  [
    'a server inside the person’s network',
    { ...sentTo('https://192.168.1.5', 'http://localhost:1', 'https://[::1]'), ...own },
    'https://a.example',
  ],
])('finds the server of %s', async (_, documents, issuer) => {
  const target = await discover(webOf(documents).fetch, { resourceUrl: `${app}/#top` });
  expect(target.server.issuer).toBe(issuer);
});

test.each([
  [
    'details of another app',
    { [`${atApp}/mcp`]: { resource: 'https://a.example/other' }, ...own },
    'belong to a different address',
  ],
  [
    'details whose address no token could go to',
    { [`${atApp}/mcp`]: { resource: 'https://me:pw@a.example/mcp' }, ...own },
    'belong to a different address',
  ],
  [
    'details that lie in the person’s network',
    { [`${atApp}/mcp`]: 'https://10.0.0.1/', ...own },
    'sent the request to an address that is not allowed',
  ],
  [
    'a server under a false name',
    serverAt('https://a.example', { issuer: 'https://login.example' }),
    'did not identify itself correctly',
  ],
  [
    'a server that calls itself by one slash more',
    serverAt('https://a.example', { issuer: 'https://a.example/' }),
    'did not identify itself correctly',
  ],
  ['a server without PKCE', serverAt('https://a.example', { code_challenge_methods_supported: ['plain'] }), '(PKCE)'],
  [
    'a page without encryption',
    serverAt('https://a.example', { token_endpoint: 'http://a.example/token' }),
    'does not use a secure address',
  ],
  [
    'a server without codes',
    serverAt('https://a.example', { response_types_supported: ['token'] }),
    'use a token instead',
  ],
  ['no server', {}, 'use a token instead'],
  [
    'a server that is down',
    { 'https://a.example/.well-known/openid-configuration': 503 },
    'is not available right now (HTTP 503)',
  ],
])('refuses %s', async (_, documents, message) => {
  await expect(discover(webOf(documents).fetch, { resourceUrl: app })).rejects.toThrow(message);
});

test('an app in the home network is signed in to there alone', async () => {
  const home = 'http://nas.local:80'.replace(':80', '');
  const { fetch, asked } = webOf({
    ...serverAt(home),
    [`${home}/.well-known/oauth-protected-resource`]: { authorization_servers: ['https://login.example'] },
  });
  expect((await discover(fetch, { resourceUrl: home, home })).server.issuer).toBe(home);
  expect(asked.every((url) => url.startsWith(home))).toBe(true);
});
