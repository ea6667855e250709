import { expect, test } from 'vitest';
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
  await open();
  expect(await signIn.authHeaders('notes', url.replace('127.0.0.1', 'localhost'))).toEqual({});

  const written = JSON.stringify([services.kv.list('apps'), services.log]);
  for (const token of [...server.accessTokens, ...server.refreshTokens]) expect(written).not.toContain(token);
  const [refreshToken] = server.refreshTokens;
  await signIn.forget('notes');
  expect(server.revoked).toEqual([refreshToken]);
  expect([signIn.hasGrant('notes'), services.secrets.list(), kv.keys()]).toEqual([false, [], ['oauth:port']]);
});
