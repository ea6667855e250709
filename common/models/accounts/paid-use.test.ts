import { expect, test } from 'vitest';
import type { Account, UsageWindow } from '../../records/account.ts';
import { defaultLabel, shortAccountNames } from './account-labels.ts';
import { engineAccounts } from './account-order.ts';
import { blockedUntil } from './blocked.ts';
import { accountHoldText, billingHoldText } from './hold-text.ts';
import { assertPaidUseAllowed, paidUseCause, paidUseRefusal } from './paid-use.ts';

const now = Date.UTC(2026, 2, 2, 9);
const soon = now + 3_600_000;

function plan(fields: Partial<Account>, ...windows: [name: string, usedPercent: number, resetsAt?: number][]): Account {
  const read = windows.map(
    ([name, usedPercent, resetsAt]): UsageWindow => ({ name, usedPercent, resetsAt, windowMinutes: 1 }),
  );
  const limits = read.length > 0 ? { windows: read, readAt: now } : undefined;
  const base = { id: 'a', provider: 'claude', label: 'Work plan', auth: 'cli', state: 'ok', priority: 0 } as const;
  return { ...base, enabled: true, detected: false, createdAt: 0, limits, ...fields };
}

test.each<[string, Account | undefined, string | undefined, number | undefined]>([
  ['no account', undefined, 'unclassified', undefined],
  ['a local server', plan({ provider: 'ollama', auth: 'api_key' }), undefined, undefined],
  ['a key', plan({ provider: 'openai', auth: 'env' }), 'pay_per_use', undefined],
  ['a CLI on a key', plan({ plan: ' API ' }), 'pay_per_use', undefined],
  [
    'a key with credits',
    plan({ auth: 'api_key', credits: true }, ['5h', 1, soon]),
    'extra_usage_unverified',
    undefined,
  ],
  ['a plan never read', plan({}), 'extra_usage_unverified', undefined],
  ['a plan without extra usage', plan({ provider: 'gemini-cli' }), undefined, undefined],
  ['a plan with quota', plan({}, ['5h', 99, soon]), undefined, undefined],
  ['a window reset since', plan({}, ['5h', 100, now], ['weekly', 5, soon]), 'extra_usage_unverified', undefined],
  ['a full window', plan({}, ['weekly', 100, soon]), 'extra_usage', soon],
  ['a full window, extra usage on', plan({ extraUsage: true }, ['weekly', 100, soon]), 'extra_usage', undefined],
  ["this model's window", plan({}, ['5h', 1, soon], ['weekly-opus', 100, soon]), 'extra_usage', soon],
  ['a part of a word is no scope', plan({}, ['5h', 1, soon], ['weekly-op', 100, soon]), undefined, undefined],
])('paid use and blocking: %s', (_, account, cause, until) => {
  expect(paidUseCause(account, now, 'claude-opus-4.1')).toBe(cause);
  expect(account && blockedUntil(account, now, 'claude-opus-4.1')).toBe(until);
});

test('paid use needs a readable yes, and its refusal names no address', () => {
  const key = plan({ auth: 'api_key', label: 'Work (sam@example.com)', email: 'sam@example.com' });
  const use = (settings: Parameters<typeof assertPaidUseAllowed>[0]) => () =>
    assertPaidUseAllowed(settings, key, 'helper call', { now });
  expect(use({ get: () => ({ routing: { allowPaidFallback: true } }) })).not.toThrow();
  expect(use({ get: () => JSON.parse('{') })).toThrow(
    /^Paid use is off \(paid_fallback_off\): Work is billed per use, so this helper call cannot continue/,
  );
  expect(paidUseRefusal(plan({}, ['5h', 100, soon]), 'extra_usage', 'turn', { now })).toMatchObject({
    retryAfterMs: soon - now,
    details: { quotaWait: true, accountId: 'a' },
  });
});

test('the plan whose week ends sooner goes first, and what costs money last', () => {
  const accounts = [
    plan({ id: 'extra', extraUsage: true }, ['weekly', 100, now + 1]),
    plan({ id: 'cooling', coolingUntil: soon }),
    plan({ id: 'unread' }),
    plan({ id: 'late', priority: -1 }, ['weekly', 0, soon + 1]),
    plan({ id: 'emptier' }, ['weekly', 80, soon]),
    plan({ id: 'fuller' }, ['weekly', 20, soon]),
  ];
  expect(engineAccounts(accounts, 'claude', now).map(({ id }) => id)).toEqual([
    'fuller',
    'emptier',
    'late',
    'unread',
    'extra',
  ]);
});

test('holds and short names read as the person sees them', () => {
  const hold = { reason: 'billing', since: now, message: 'Card of sam@example.com declined' } as const;
  const rests = { auth: 'api_key', state: 'cooling', coolingUntil: soon } as const;
  const held = [
    plan({ enabled: false, hold }),
    plan({ coolingUntil: soon }),
    plan({}, ['5h', 100, soon]),
    plan({ ...rests, hold: { reason: 'key', since: now } }),
    plan({ ...rests, hold: { reason: 'credit', since: now } }),
  ];
  expect(billingHoldText(plan({ enabled: false, hold: { reason: 'credit', since: now } }), now)).toBe('switched off');
  expect(held.map((account) => accountHoldText(account, now, 'UTC'))).toEqual([
    'switched off: payment problem (billing) since 09:00 – Card of [address] declined',
    'cooling until 10:00',
    'at its limit until 10:00',
    'with a refused key',
    'without credit',
  ]);
  const logins = [
    ['Claude Code', 'sam.lee'],
    ['Claude Code 2', 'Sam.park'],
    ['Work', 'ben.a'],
    ['', 'ben.b'],
  ];
  const names = shortAccountNames(
    logins.map(([label, name]) => plan({ id: name, label, email: `${name}@example.com` })),
  );
  expect([...names.values()]).toEqual(['lee', 'park', 'Work', 'ben.b']);
});

test('a new account is never called like another one', () => {
  const labelled = (...labels: string[]) => labels.map((label) => plan({ provider: 'codex', label }));
  const labels = [[], ['Codex'], ['Codex 2'], ['Work', 'Codex 3', 'Codex 4']].map((taken) =>
    defaultLabel('codex', labelled(...taken)),
  );
  expect(labels).toEqual(['Codex', 'Codex 2', 'Codex 3', 'Codex 5']);
});
