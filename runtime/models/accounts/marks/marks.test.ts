import { expect, test } from 'vitest';
import type { ErrorData } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { hasRefusedKey } from '../../../../common/models/accounts/blocked.ts';
import { paidUseOffError } from '../../../../common/models/accounts/paid-use.ts';
import type { Account } from '../../../../common/records/account.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { anAccount, aWindow } from '../account.test-support.ts';
import { CheckReadings } from '../checks/check-readings.ts';
import { localizeRunError } from './account-error-kind.ts';
import { markAccountAfterError, releaseAccountHold } from './mark-account-after-error.ts';

const plan = { provider: 'claude', auth: 'cli' } as const;
const unavailable = (message: string, details?: JsonObject): ErrorData => ({ code: 'unavailable', message, details });
const limit = (more: Partial<ErrorData> = {}): ErrorData => ({ code: 'rate_limited', message: 'Limit.', ...more });
const quota = (perModel: boolean) => limit({ details: { quota: { daily: true, perModel, resetsAt: 2e12 } } });

// The state afterwards, the minutes of cooling and the windows, after two such failures.
test.each<[string, Partial<Account>, ErrorData, string]>([
  ['a limit', {}, limit(), 'cooling 15'],
  ['a short limit', {}, limit({ retryAfterMs: 10_000 }), 'cooling 1'],
  ["one model's day", {}, quota(true), 'ok 1d-claude-opus-4-1'],
  ['the whole day', {}, quota(false), 'cooling 15 1d'],
  [
    'a limit already known',
    { limits: { windows: [aWindow('weekly-opus', 100, 2e12)], readAt: 0 } },
    limit(),
    'ok weekly-opus',
  ],
  ['a revoked key', {}, unavailable('Not this API key.'), 'cooling 5'],
  ['a lapsed login', plan, unavailable('Not signed in.'), 'needs_login'],
  ['a missing program', plan, unavailable('Claude Code is not installed.'), 'error'],
  ['a payment', {}, unavailable('No.', { billing: true }), 'disabled'],
  ['a hosted outage', {}, { code: 'internal', message: 'The model request failed (HTTP 502).' }, 'cooling 5'],
  [
    'a local failure',
    { provider: 'ollama' },
    { code: 'internal', message: 'The model request failed (HTTP 502).' },
    'ok',
  ],
  ['a local outage', { provider: 'ollama' }, unavailable('Down.', { unreachable: true }), 'unreachable'],
  ['a moment without a network', {}, unavailable('Down.', { unreachable: true }), 'unreachable'],
  ['a time-out', {}, { code: 'timeout', message: 'Slow.' }, 'ok'],
  ['paid use off', {}, paidUseOffError('its API key costs').toData(), 'ok'],
  ['switched off meanwhile', { enabled: false, state: 'disabled' }, limit(), 'disabled'],
])('the mark after %s', async (_, fields, error, expected) => {
  const services = await testServices();
  const account = services.accounts.save(anAccount(fields));
  const run = localizeRunError({ stop: 'error', error }, account);
  for (const failed of [run, run]) markAccountAfterError(services, account, 'Claude-Opus-4.1', failed);

  const { state, coolingUntil, limits } = services.accounts.require(account.id);
  const minutes = coolingUntil ? [(coolingUntil - services.clock.now()) / 60_000] : [];
  expect([state, ...minutes, ...(limits?.windows.map(({ name }) => name) ?? [])].join(' ')).toBe(expected);
});

test('a limited account is a candidate again once its window has reset, and the next reading makes it ok', async () => {
  const { accounts, clock } = await testServices();
  const { id } = accounts.save(anAccount(plan));
  const resetsAt = clock.now() + 3_600_000;
  accounts.markLimited(id, clock.now() + 60_000, {
    reading: { windows: [aWindow('5h', 100, resetsAt)], readAt: clock.now() },
  });
  clock.advance(60_000);
  expect(accounts.candidates('claude')).toEqual([]);
  clock.time = resetsAt;
  expect(accounts.candidates('claude')).toHaveLength(1);
  accounts.updateLimits(id, { windows: [aWindow('5h', 1)], readAt: clock.now() });
  expect(accounts.require(id)).toMatchObject({ state: 'ok', limits: { windows: [{ usedPercent: 1 }] } });
});

test('a key that was refused is known as such until an answer, or a check that can tell', async () => {
  const services = await testServices();
  const { accounts } = services;
  const account = accounts.save(anAccount());
  const refuse = () =>
    markAccountAfterError(services, account, 'gpt', { stop: 'error', error: unavailable('Not this API key.') });
  const isRefused = () => hasRefusedKey(accounts.require(account.id));
  const readings = new CheckReadings(services);
  const check = (state: 'ok' | 'needs_login') => {
    const next = readings.next(accounts.require(account.id), { state }, false);
    if (next) accounts.save(next);
  };
  refuse();
  check('ok');
  expect(isRefused(), 'its models are listed to everybody').toBe(true);
  expect(services.status.text()).toContain('no working API key');
  releaseAccountHold(services, account);
  expect(isRefused()).toBe(false);

  refuse();
  check('needs_login');
  expect(isRefused()).toBe(true);
  check('ok');
  expect(isRefused()).toBe(false);
});
