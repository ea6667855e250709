import { expect, test, vi } from 'vitest';
import { deferred } from '../../../common/deferred.ts';
import { McpAuthRequired } from '../mcp/mcp-errors.ts';
import { clientFor } from '../mcp/open-app.test-support.ts';
import { appWithSignIn } from './sign-in.test-support.ts';

test('the person signs in once, and the app works until they take it back', async () => {
  const { services, kv, url, server, signIn, agree } = await appWithSignIn();
  const open = () => clientFor({ url, headers: () => signIn.authHeaders('notes', url) }).open();
  const challenge = await open().catch((error) => error);
  expect(challenge).toBeInstanceOf(McpAuthRequired);
  expect(await agree({ challenge })).toContain("You're signed in");
  expect(server.asked[0]).toMatchObject({ scopes: ['read', 'offline_access'], resource: new URL(url) });
  await open();

  services.clock.advance(3600_000);
  server.accessTokens.clear();
  const headers = await Promise.all([1, 2, 3].map(() => signIn.authHeaders('notes', url)));
  expect(new Set(headers.map(({ authorization }) => authorization)).size).toBe(1);
  expect(services.secrets.redact(`${headers[0]?.authorization}`)).toBe('Bearer ‹secret:access-token›');
  await open();
  expect(await signIn.authHeaders('notes', url.replace('127.0.0.1', 'localhost'))).toEqual({});

  const written = JSON.stringify([services.kv.list('apps'), services.log]);
  for (const token of [...server.accessTokens, ...server.refreshTokens]) expect(written).not.toContain(token);
  const [refreshToken] = server.refreshTokens;
  await signIn.forget('notes');
  expect(server.revoked).toEqual([refreshToken]);
  expect([signIn.hasGrant('notes'), services.secrets.list(), kv.keys('oauth:')]).toEqual([false, [], ['oauth:port']]);
});

test('this PC stays registered, until a sign-in with that registration is given up', async () => {
  const { server, begin, agree } = await appWithSignIn();
  await agree();
  await agree({ appId: 'other' });
  expect(server.clients.size).toBe(1);

  const first = await begin();
  const second = await begin();
  await expect(first.done).rejects.toThrow('The sign-in was replaced by a new one.');
  expect(await (await fetch(first.authUrl)).text()).toContain('This is not the sign-in that is open');
  server.error = 'access_denied';
  await fetch(second.authUrl);
  await expect(second.done).rejects.toThrow('The sign-in was cancelled.');
  server.error = undefined;
  await agree();
  expect(server.clients.size).toBe(2);
});

test.each(['begin', 'forget'] as const)('a sign-in that takes long to begin gives way to a later %s', async (later) => {
  const { server, signIn, begin } = await appWithSignIn();
  const { registerClient } = server.clientsStore;
  const { promise: delay, resolve: goOn } = deferred<void>();
  const registering = vi.fn((client) => delay.then(() => registerClient(client)));
  Object.assign(server.clientsStore, { registerClient: registering });
  const slow = begin();
  await expect.poll(() => registering.mock.calls).toHaveLength(1);
  Object.assign(server.clientsStore, { registerClient });
  const newer = later === 'begin' ? await begin() : await signIn.forget('notes');
  goOn();
  await expect(slow).rejects.toThrow('The sign-in was replaced by a new one.');
  if (newer) expect(await (await fetch(newer.authUrl)).text()).toContain("You're signed in");
  await newer?.done;
});

test('a client secret lasts as long as a sign-in needs it', async () => {
  const { services, kv, server, signIn, begin } = await appWithSignIn({ clientSecrets: true });
  // The second one takes another port, and so registers this PC anew.
  for (const { authUrl, done } of [await begin(), await begin({ appId: 'other' })]) {
    await fetch(authUrl);
    await done;
  }
  server.clients.clear();
  services.clock.advance(3600_000);
  for (const appId of ['notes', 'other']) {
    await expect(signIn.authHeaders(appId)).rejects.toMatchObject({ name: 'ReconnectNeeded' });
  }
  expect([services.secrets.list(), kv.keys('oauth:')]).toEqual([[], ['oauth:port']]);
});

test('a sign-in that cannot be renewed ends at its time, and is there again when the clock was only ahead', async () => {
  const { services, server, signIn, agree } = await appWithSignIn();
  server.exchangeAuthorizationCode = async () => ({ access_token: 'once', token_type: 'bearer', expires_in: 3600 });
  await agree();
  services.clock.advance(3600_000);
  await expect(signIn.authHeaders('notes')).rejects.toMatchObject({ name: 'ReconnectNeeded' });
  expect(signIn.hasGrant('notes')).toBe(false);
  services.clock.advance(-60_000);
  expect([signIn.hasGrant('notes'), await signIn.authHeaders('notes')]).toEqual([
    true,
    { authorization: 'Bearer once' },
  ]);
});

test('a refused renewal asks for a new sign-in, a failed one only fails', async () => {
  const { services, app, server, signIn, agree } = await appWithSignIn();
  await agree();
  services.clock.advance(3600_000);
  server.exchangeRefreshToken = async () => {
    throw new Error('out of order');
  };
  await expect(signIn.authHeaders('notes')).rejects.toThrow('could not renew the sign-in (HTTP 500, server_error).');
  expect(signIn.hasGrant('notes')).toBe(true);
  server.refreshTokens.clear();
  Reflect.deleteProperty(server, 'exchangeRefreshToken');
  await expect(signIn.authHeaders('notes')).rejects.toMatchObject({ name: 'ReconnectNeeded' });
  expect(signIn.hasGrant('notes')).toBe(false);
  expect(app.heard).toEqual([]);
});

test('a sign-in outlasts a moment in which the data is locked', async () => {
  const { services, signIn, agree } = await appWithSignIn({ clientSecrets: true });
  await agree();
  const locked = () => {
    throw Object.assign(new Error('database is locked'), { code: 'SQLITE_BUSY' });
  };
  const countUse = vi.spyOn(services.secrets.store, 'countUse');
  // The first use is of the sign-in, the second of the client secret.
  for (const good of [0, 1]) {
    services.clock.advance(3600_000);
    for (let use = 0; use < good; use++) countUse.mockImplementationOnce(() => {});
    countUse.mockImplementationOnce(locked);
    await expect(signIn.authHeaders('notes')).rejects.toThrow(/database is locked|has the data open/);
    expect(await signIn.authHeaders('notes')).toMatchObject({ authorization: expect.stringContaining('Bearer') });
  }
});
