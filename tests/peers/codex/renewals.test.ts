import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { renewedByService } from '../../../runtime/models/accounts/sign-ins/renewed-by-service.ts';
import { runCodex } from './run-codex.ts';

const token = (claims: object) => `e30.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.c2ln`;

test('a login that calls itself Kim’s is whose the service says as it renews it', async () => {
  const { services, account, engine, model } = await runCodex();
  const { intercept } = model;
  let isUp = false;
  model.intercept = (request) => {
    if (request.path !== '/oauth/token') return intercept?.(request);
    const tokens = { access_token: token({ exp: 2e9 }), refresh_token: 'next' };
    return isUp ? { status: 200, body: { ...tokens, id_token: token({ email: 'eve@example.com' }) } } : { status: 503 };
  };
  services.engines.get = () => engine;
  const login = readFileSync(join(account.home ?? '', 'auth.json'));
  expect(await renewedByService(services, account, login)).toBeUndefined();
  isUp = true;
  const renewed = await renewedByService(services, account, login);
  expect(renewed?.email).toBe('eve@example.com');
  expect(JSON.parse(String(renewed?.files.get('auth.json'))).tokens.refresh_token).toBe('next');
});
